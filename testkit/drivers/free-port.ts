import { randomInt } from "node:crypto"
import { once } from "node:events"
import { createServer } from "node:net"

/**
 * Below the range from which the system assigns free ports, because another test would soon get the same one, for example
 * while a server is restarted.
 */
export const freePort = async (): Promise<number> => {
  for (;;) {
    const port = randomInt(10_000, 32_000)
    const server = createServer()
    const isFree = await new Promise((resolve) =>
      server
        .once("error", () => resolve(false))
        .once("listening", () => resolve(true))
        .listen(port, "127.0.0.1"),
    )
    if (!isFree) continue
    await once(server.close(), "close")
    return port
  }
}
