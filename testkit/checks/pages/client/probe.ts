// A page that talks to a server as the application does. The check in ../../checks/client.ts drives it by `probe`.
import { createEffect, createRoot } from "solid-js"
import { createSdkForServer } from "../../../../app/client/clients.ts"
import { ServerConnection, type Endpoint } from "../../../../app/client/connection.ts"
import type { PageEvent } from "../../../../app/client/event.ts"
import { checkServerHealth } from "../../../../app/client/health.ts"
import { createCompatibleApi, detectServerProtocol } from "../../../../app/client/protocol.ts"
import { createEventStream } from "../../../../app/client/stream.ts"
import { createServerSession } from "../../../../app/sync/conversation/session-cache.ts"

const open = (http: Endpoint, directory?: string) => {
  const connection: ServerConnection = { type: "http", http }
  const protocol = detectServerProtocol(connection, fetch).then((found) => found ?? "v2")
  const stream = createRoot(() => createEventStream({ connection, protocol }))
  const api = createCompatibleApi({
    protocol,
    listen: stream.listen,
    directory,
    server: http,
    builtinSidecar: ServerConnection.builtin(connection),
  })
  const events: PageEvent[] = []
  const cache = createServerSession(api)
  stream.listen(({ details }) => {
    events.push(details)
    cache.apply(details)
  })
  const health = () => checkServerHealth(http, fetch)
  return {
    protocol,
    client: createSdkForServer({ server: http, throwOnError: true, directory }),
    api,
    events,
    stream,
    cache,
    createRoot,
    createEffect,
    health,
  }
}

const probe = {
  open(http: Endpoint, directory?: string) {
    Object.assign(probe, open(http, directory))
    void probe.stream!.start()
  },
} as { open: (http: Endpoint, directory?: string) => void } & Partial<ReturnType<typeof open>>
Object.assign(globalThis, { probe })
