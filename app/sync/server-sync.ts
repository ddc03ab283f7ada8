// The page's live copy of one server.
import type { SetStoreFunction } from "solid-js/store"
import type { Config } from "../../contract/config.ts"
import type { Paths } from "../../contract/operations.ts"
import type { Project } from "../../contract/project.ts"
import type { DirectoryStore, PageProviderList, ProjectMeta, SetDirectoryStore } from "./directory-store.ts"
import type { DirectorySync } from "./directory-sync.ts"

import type { SessionCache } from "./session-cache.ts"

export interface ServerStore {
  /** The first load has ended. */
  readonly ready: boolean
  /** In the order of their ids. */
  project: Project[]
  readonly path: Paths
  readonly provider: PageProviderList
  readonly config: Config
  /** While a change of the configuration is under way. */
  readonly reload: "pending" | undefined
}

export interface ServerSync {
  readonly data: ServerStore
  readonly set: SetStoreFunction<ServerStore>
  readonly ready: boolean
  /**
   * A directory's store, made when it is missing. It stays for as long as the calling owner, and loads what it shows
   * unless `bootstrap` is false; MCP servers only with `mcp`.
   */
  child(directory: string, options?: { bootstrap?: boolean; mcp?: boolean }): [DirectoryStore, SetDirectoryStore]
  disableMcp(directory: string): void
  /** Asks for every list of providers again. */
  refreshProviders(): Promise<void>
  /** Changes the server's own configuration. */
  updateConfig(config: Config): Promise<Config>
  readonly project: {
    loadSessions(directory: string): Promise<void>
    /** Changes what the user has set on this computer. */
    meta(directory: string, patch: ProjectMeta): void
    icon(directory: string, value: string | undefined): void
  }
  readonly session: SessionCache
  readonly mcp: { toggle(directory: string, name: string): Promise<void> }
  /** Shared by its users, each of whom holds it until its owner is cleaned up. */
  ensureDirSyncContext(directory: string): DirectorySync
}
