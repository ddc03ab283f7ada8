// One context for each listed server, for as long as it is listed.
import type { QueryClient } from "@tanstack/solid-query"
import type { ServerConnection, ServerKey } from "../client/connection.ts"
import type { ServerHealth } from "../client/health.ts"
import type { ProjectEntry, ServerProjects } from "../client/server-projects.ts"
import type { ServerSDK } from "../client/server-sdk.ts"
import type { Project } from "../../contract/project.ts"
import { createSimpleContext } from "../ui/context.tsx"
import type { ServerSync } from "./server-sync.ts"

/** An open project with what the server and this computer know about it. */
export type ListedProject = Partial<Project> & ProjectEntry

export interface ServerContext {
  /** For the queries of views; the stores have another one. */
  readonly queryClient: QueryClient
  readonly sdk: ServerSDK
  readonly sync: ServerSync
  /** The server sees the files of this computer. */
  readonly isLocal: boolean
  readonly projects: Omit<ServerProjects, "list" | "recentlyClosed"> & {
    list(): ReadonlyArray<ListedProject>
    /** Those that the server still knows, the last closed first. */
    recentlyClosed(): ReadonlyArray<ListedProject>
  }
}

export interface Global {
  readonly servers: {
    list(): ReadonlyArray<ServerConnection>
    readonly health: Readonly<Record<ServerKey, ServerHealth | undefined>>
  }
  /** Reading it again gives another one after the server's address or password has changed. */
  ensureServerCtx(connection: ServerConnection): ServerContext
}

const context = createSimpleContext<Global>({
  name: "Global",
  init: () => {
    throw new Error("The servers' contexts aren't built yet")
  },
})
export const GlobalProvider = context.provider
export const useGlobal = context.use
