// The agent servers that this window knows, and the one that it works with.
import type { Accessor } from "solid-js"
import type { Ready } from "../storage/persisted.ts"
import type { ServerScope } from "../storage/keys.ts"
import { createSimpleContext } from "../ui/context.tsx"
import type { ServerConnection, ServerKey } from "./connection.ts"
import type { ServerProjects } from "./server-projects.ts"

export interface ServerInput {
  /** The host's own: the local server, then those of WSL distributions that are ready. */
  servers: ReadonlyArray<ServerConnection>
  /** The active one at the start. */
  defaultServer: ServerKey
  /** A second key under which the local server is known. */
  canonicalLocalServer?: ServerKey
}

export interface Servers {
  /** The stored list, its passwords and an active key are there. */
  readonly ready: Ready
  readonly isLocal: Accessor<boolean>
  /** The active server's. */
  readonly key: ServerKey
  readonly name: string
  /** The host's servers first, then the added ones in the order of adding. */
  readonly list: ReadonlyArray<ServerConnection>
  /** The active server, else the first of the list. */
  readonly current: ServerConnection | undefined
  setActive(key: ServerKey): void
  /** Keeps a server under its address and makes it active. Nothing for an empty address. */
  add(connection: ServerConnection & { type: "http" }): ServerConnection | undefined
  remove(key: ServerKey): void
  /** Under which name everything that belongs to the server is stored; without a key the active server's. */
  scope(key?: ServerKey): ServerScope
  /** The active server's, whichever that is at the moment of a call. */
  readonly projects: ServerProjects & { forServer(key: ServerKey): ServerProjects }
}

const context = createSimpleContext<Servers, ServerInput>({
  name: "Server",
  init: () => {
    throw new Error("The list of servers isn't built yet")
  },
})
export const ServerProvider = context.provider
export const useServer = context.use
