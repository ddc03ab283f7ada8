// One directory as pages see it: what belongs to the directory, together with the server's conversations.
import type { Project } from "../../contract/project.ts"
import type { Session } from "../../contract/session.ts"
import type { DirectoryStore, SetDirectoryStore } from "./directory-store.ts"
import type { SessionCache } from "./session-cache.ts"

export interface DirectorySync {
  /** The conversations in it are those of the whole server. */
  readonly data: DirectoryStore
  /** Writes each field where it lives. */
  readonly set: SetDirectoryStore
  readonly status: DirectoryStore["status"]
  readonly project: Project | undefined
  readonly session: Pick<SessionCache, "optimistic" | "history" | "evict"> & {
    /** Also puts the session into the directory's list. */
    remember(session: Session): void
    /** Only sessions of this directory. */
    get(id: string): Session | undefined
    /** Loads the messages, and puts the session into the directory's list. */
    sync: SessionCache["sync"]
  }
  readonly mcp: { toggle(name: string): Promise<void> }
}
