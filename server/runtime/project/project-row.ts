import type { Project, ProjectCommands } from "../../../contract/project.ts"

export interface ProjectRow {
  readonly id: string
  readonly worktree: string
  readonly vcs: string | null
  readonly name: string | null
  readonly icon_url: string | null
  readonly icon_url_override: string | null
  readonly icon_color: string | null
  readonly time_created: number
  readonly time_updated: number
  readonly time_initialized: number | null
  readonly sandboxes: string
  readonly commands: string | null
}

export const present = <const Fields extends Readonly<Record<string, unknown>>>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null && value !== undefined))

export const fromRow = (row: ProjectRow): Project => {
  const icon = present({ url: row.icon_url, override: row.icon_url_override, color: row.icon_color })
  return {
    id: row.id,
    worktree: row.worktree,
    ...(row.vcs === "git" && { vcs: "git" }),
    ...present({ name: row.name }),
    ...(Object.keys(icon).length > 0 && { icon }),
    ...(row.commands !== null && { commands: JSON.parse(row.commands) as ProjectCommands }),
    time: {
      created: row.time_created,
      updated: row.time_updated,
      ...present({ initialized: row.time_initialized }),
    },
    sandboxes: JSON.parse(row.sandboxes) as string[],
  }
}
