import { pathKey } from "../../contract/path-key.ts"
import { draftStorage, safeName, storageName, windowStore } from "../../contract/storage-names.ts"
import { earlierNames } from "./renamed-folders.ts"

export { draftStorage } from "../../contract/storage-names.ts"

/** Plain keys, and everything that older versions kept. */
export const LEGACY_STORAGE = "default.dat"
export const GLOBAL_STORAGE = windowStore
export const WINDOW_STORAGE = "kestrune.window"

/** Where one record of the page is kept: one JSON text under `key` of the file `storage`. */
export interface PersistTarget {
  /** Absent: the default file. */
  storage?: string
  key: string
  /** Older keys in the default file that may still hold the record. */
  legacy?: string[]
  /** The file is the current window's. */
  scope?: "window"
  /** Kept in the draft store, which also keeps the record's images. */
  draft?: true
  /** The record's members belong together: a write replaces what another window wrote, instead of merging with it. */
  whole?: true
  /**
   * For a `whole` record that was changed where the stored one was not seen yet, and began as `base`: both in one.
   * Without it the change wins. `isWriting`: the user is at it in this window.
   */
  join?: (stored: unknown, changed: unknown, base: unknown, isWriting: boolean) => unknown
  /** What another window stores shows here at once. */
  live?: true
  /** Turns any stored form of the record into today's. */
  migrate?: (stored: unknown) => unknown
  /** Older names of the file. */
  legacyStorageNames?: string[]
}

const separator = "\0"

const clean = (label: string, text: string): string => {
  if (text.includes(separator)) throw new Error(`${label} cannot contain null bytes`)
  return text
}

/** "local" for the server that comes with the application, else the server's key. */
export type ServerScope = string
export const ServerScope = {
  local: "local",
  fromServerKey: (key: string, localKey?: string): ServerScope =>
    key === "sidecar" || key === localKey ? ServerScope.local : clean("Server scope", key),
}

export const ScopedKey = {
  from: (scope: ServerScope, ...parts: string[]): string =>
    [clean("Server scope", scope), ...parts.map((part) => clean("Scoped key part", part))].join(separator),
  /** How every longer key of the same parts begins. */
  prefix: (scope: ServerScope, ...parts: string[]): string => ScopedKey.from(scope, ...parts) + separator,
}

export const SessionRouteKey = {
  /** `directory` as the page's routes carry it: encoded. */
  fromRoute: (directory: string | undefined, sessionID?: string): string =>
    clean("Session route", (directory ?? "") + (sessionID ? `/${sessionID}` : "")),
  fromLegacy: (key: string): string => clean("Legacy session route", key),
}

/** A session's route together with its server. Keys without a scope come from older versions: the local server's. */
export const SessionStateKey = {
  from: (scope: ServerScope, route: string): string => ScopedKey.from(scope, route),
  route: (key: string): string => key.slice(key.lastIndexOf(separator) + 1),
  scope: (key: string): ServerScope =>
    key.includes(separator) ? key.slice(0, key.indexOf(separator)) : ServerScope.local,
}

/** Gives entries that older versions kept under a session's route alone their key of today. */
export const migrateLegacySessionStateKeys = (value: unknown): unknown => {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return value
  const entries = Object.entries(value)
  const current = entries.filter(([key]) => key.includes(separator))
  if (current.length === entries.length) return value
  const migrated = new Map<string, unknown>(current)
  for (const [key, entry] of entries) {
    const today = key.includes(separator) ? key : SessionStateKey.from(ServerScope.local, key)
    if (!migrated.has(today)) migrated.set(today, entry)
  }
  return Object.fromEntries(migrated)
}

export const workspaceStorage = (text: string): string => storageName("workspace", text)
export const windowStorage = (windowID?: string): string => `${WINDOW_STORAGE}.${safeName(windowID || "browser")}.dat`

/** Names that older versions gave a directory's file: formed from the path as it was written. */
export const legacyWorkspaceStorage = (directory: string): string[] | undefined => {
  const key = pathKey(directory)
  const spellings = key.startsWith(":/", 1) ? [directory, key.replaceAll("/", "\\")] : [directory]
  const names = new Set(spellings.map(workspaceStorage))
  names.delete(workspaceStorage(key))
  return names.size ? [...names] : undefined
}

export const resolveTarget = (
  target: PersistTarget,
  platform: { platform: string; windowID?: string },
): PersistTarget => {
  if (target.scope !== "window") return target
  if (platform.platform !== "desktop") return { ...target, storage: windowStorage() }
  return { ...target, storage: platform.windowID ? windowStorage(platform.windowID) : GLOBAL_STORAGE }
}

/** The records of one draft, which go when it goes. */
export const draftPersistedKeys = (): string[] => ["prompt", "comments", "file-view", "layout"]

const workspaceFile = (scope: ServerScope, path: string): string =>
  workspaceStorage(scope === ServerScope.local ? path : ScopedKey.from(scope, path))

const serverWorkspaceTarget = (
  scope: ServerScope,
  directory: string,
  key: string,
  legacy?: string[],
): PersistTarget => {
  const path = pathKey(directory)
  if (scope !== ServerScope.local) return { storage: workspaceFile(scope, path), key }
  return { storage: workspaceFile(scope, path), legacyStorageNames: legacyWorkspaceStorage(directory), key, legacy }
}

/** What was kept under the earlier names of a renamed folder goes along. */
const withEarlierNames = (target: PersistTarget, scope: ServerScope, directory: string): PersistTarget => {
  const earlier = earlierNames(scope, pathKey(directory)).map((path) => workspaceFile(scope, path))
  return earlier.length ? { ...target, legacyStorageNames: [...(target.legacyStorageNames ?? []), ...earlier] } : target
}

/** Makes targets. A directory is always given as a path, never in its encoded form. */
export const Persist = {
  global: (key: string, legacy?: string[]): PersistTarget => ({ storage: GLOBAL_STORAGE, key, legacy }),
  window: (key: string, legacy?: string[]): PersistTarget => ({ scope: "window", key, legacy }),
  draft: (draftID: string, key: string, legacy?: string[]): PersistTarget => ({
    storage: draftStorage(draftID),
    key: `draft:${key}`,
    legacy,
  }),
  serverGlobal: (scope: ServerScope, key: string, legacy?: string[]): PersistTarget =>
    scope === ServerScope.local
      ? Persist.global(key, legacy)
      : { storage: GLOBAL_STORAGE, key: ScopedKey.from(scope, key) },
  workspace: (directory: string, key: string, legacy?: string[]): PersistTarget =>
    Persist.serverWorkspace(ServerScope.local, directory, key, legacy),
  serverWorkspace: (scope: ServerScope, directory: string, key: string, legacy?: string[]): PersistTarget =>
    serverWorkspaceTarget(scope, directory, `workspace:${key}`, legacy),
  /** For what a renamed folder takes along. */
  serverFolder: (scope: ServerScope, directory: string, key: string, legacy?: string[]): PersistTarget =>
    withEarlierNames(Persist.serverWorkspace(scope, directory, key, legacy), scope, directory),
  session: (directory: string, sessionID: string, key: string, legacy?: string[]): PersistTarget =>
    Persist.serverSession(ServerScope.local, directory, sessionID, key, legacy),
  serverSession: (
    scope: ServerScope,
    directory: string,
    sessionID: string,
    key: string,
    legacy?: string[],
  ): PersistTarget =>
    withEarlierNames(serverWorkspaceTarget(scope, directory, `session:${sessionID}:${key}`, legacy), scope, directory),
  /** The session's record, or the directory's where there is no session yet. */
  scoped: (directory: string, sessionID: string | undefined, key: string, legacy?: string[]): PersistTarget =>
    Persist.serverScoped(ServerScope.local, directory, sessionID, key, legacy),
  serverScoped: (
    scope: ServerScope,
    directory: string,
    sessionID: string | undefined,
    key: string,
    legacy?: string[],
  ): PersistTarget =>
    sessionID
      ? Persist.serverSession(scope, directory, sessionID, key, legacy)
      : Persist.serverWorkspace(scope, directory, key, legacy),
  prompt: (target: PersistTarget): PersistTarget => ({ ...target, draft: true }),
}
