import { createServer } from "node:http"
import type { ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { expect, test, vi } from "vitest"
import { createKestruneClient } from "./client.ts"

vi.mock("./settings.ts", async (original) => ({ ...(await original<object>()), reconnectDelay: 10 }))

test("an event stream goes on after a broken connection, and ends when the server ends it", async () => {
  const seen: unknown[] = []
  const answers: Array<(response: ServerResponse) => void> = [
    (response) => response.write('id: 1\ndata: {"id":"a"}\n\nid: 2\ndata: {"id":', () => response.destroy()),
    (response) => response.destroy(),
    (response) => response.end('id: 2\ndata: {"id":"b"}\n\n'),
  ]
  const server = createServer(({ headers }, response) => {
    seen.push([headers["x-kestrune-directory"], headers["last-event-id"]])
    const answer = answers.shift()!
    if (answers.length !== 1) response.writeHead(200, { "content-type": "text/event-stream" })
    answer(response)
  })
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve))
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const client = createKestruneClient({ baseUrl, directory: "/my project" })
  const events = []
  for await (const event of (await client.event.subscribe()).stream) events.push(event)
  expect(events).toEqual([{ id: "a" }, { id: "b" }])
  const directory = "%2Fmy%20project"
  expect(seen).toEqual([
    [directory, undefined],
    [directory, "1"],
    [directory, "1"],
  ])
  server.close()
})
