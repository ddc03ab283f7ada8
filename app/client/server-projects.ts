// Which projects the user keeps open on a server.

export interface ProjectEntry {
  worktree: string
  /** Unfolded in the sidebar. */
  expanded: boolean
}

export interface ServerProjects<Entry extends ProjectEntry = ProjectEntry> {
  list(): ReadonlyArray<Entry>
  /** The last closed first. */
  recentlyClosed(): ReadonlyArray<string>
  /** Takes the project off the list, without a trace. */
  remove(directory: string): void
  /** A new project comes first; one that is open keeps its place. */
  open(directory: string): void
  /** Remembered as recently closed. */
  close(directory: string): void
  expand(directory: string): void
  collapse(directory: string): void
  move(directory: string, toIndex: number): void
  /** The project used last. */
  last(): string | undefined
  touch(directory: string): void
}
