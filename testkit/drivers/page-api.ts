// The API that the page calls, on a server that a test has made.
import type { Endpoint } from "../../app/client/connection.ts"
import { createCompatibleApi } from "../../app/client/protocol.ts"
import type { CompatibleInput, Protocol } from "../../app/client/v1-api.ts"

export const openPageApi = (
  server: Endpoint,
  { protocol = "v1", ...more }: { protocol?: Protocol } & Partial<Omit<CompatibleInput, "protocol" | "server">> = {},
) =>
  createCompatibleApi({
    server,
    protocol: Promise.resolve(protocol),
    builtinSidecar: false,
    listen: () => () => {},
    ...more,
  })
