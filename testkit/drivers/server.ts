// The whole agent server in a test's own process, over HTTP as its clients see it. Import this before any other code of
// the server: the home, whose files are thrown away at the end, has to be there first.
import { randomUUID } from "node:crypto"
import { createClient } from "../../contract/client.ts"
import type { ClientOptions } from "../../contract/client.ts"
import { home } from "../setup/home.ts"

const { Server } = await import("../../server/http/listen.ts")

/** `password: ""` starts one that asks for none. */
export const startServer = async ({ password = randomUUID() as string, cors = [] as ReadonlyArray<string> } = {}) => {
  const listener = await Server.listen({ port: 0, hostname: "127.0.0.1", username: "kestrune", password, cors })
  const headers: Readonly<Record<string, string>> = password
    ? { authorization: `Basic ${btoa(`kestrune:${password}`)}` }
    : {}
  const baseUrl = listener.url.origin
  return {
    home,
    url: baseUrl,
    password,
    headers,
    /** Error answers reject. */
    client: (options: Omit<ClientOptions, "baseUrl" | "throwOnError"> = {}) =>
      createClient({ baseUrl, headers, throwOnError: true, ...options }),
    stop: listener.stop,
  }
}
