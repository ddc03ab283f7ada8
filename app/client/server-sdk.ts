// Everything that talks to one server.
import type { Accessor } from "solid-js"
import type { Client, ClientOptions } from "../../contract/client.ts"
import type { ServerScope } from "../storage/keys.ts"
import type { Api } from "./api.ts"
import type { ServerConnection } from "./connection.ts"
import type { EventStream, PageEvent } from "./event.ts"
import type { Protocol } from "./protocol.ts"

export interface ServerSDK {
  readonly server: ServerConnection
  /** Names the server in stored state and in the keys of queries. */
  readonly scope: ServerScope
  /** Never rejects. */
  readonly protocol: Promise<Protocol>
  /** The same for views; nothing while it is found out. */
  readonly protocolKind: Accessor<Protocol | undefined>
  readonly url: string
  /** For the whole server. Error answers reject. */
  readonly client: Client<true>
  /** One API, whatever the server's generation. */
  readonly api: Api
  readonly currentApi: Api
  readonly event: EventStream
  createClient<Throws extends boolean = false>(options?: SdkOptions<Throws>): Client<Throws>
  /** Shared by its users, each of whom holds it until its owner is cleaned up. */
  ensureDirSdkContext(directory: string): DirectorySDK
}
export type SdkOptions<Throws extends boolean = boolean> = Omit<ClientOptions<Throws>, "baseUrl" | "fetch">

/** The same for one project directory: every request is for it, unless it names another. */
export interface DirectorySDK {
  readonly scope: ServerScope
  readonly protocol: Promise<Protocol>
  readonly directory: string
  readonly client: Client<true>
  readonly api: Api
  readonly event: DirectoryEvents
  readonly url: string
  createClient: ServerSDK["createClient"]
}

/** The directory's events alone, by their type. `on` and `listen` give the function that stops listening. */
export interface DirectoryEvents {
  on(type: string, handler: (event: PageEvent) => void): () => void
  listen(handler: (event: { readonly name: string; readonly details: PageEvent }) => void): () => void
  emit(type: string, event: PageEvent): void
}
