import { afterAll, expect, test } from "vitest"
import { startServer } from "../../testkit/server.ts"
import { build } from "../../contract/build.ts"

const server = await startServer()
afterAll(server.stop)
const get = (path: string, headers: Record<string, string> = server.headers) => fetch(server.url + path, { headers })

test("credentials come first, whatever the request asks for", async () => {
  const body = { healthy: true, version: build.version }
  expect(await (await get("/global/health")).json()).toEqual(body)
  expect(await (await get("/api/health")).json()).toEqual(body)
  const wrong = { authorization: `Basic ${btoa("kestrune:wrong")}` }
  for (const path of ["/global/health", "/doc", "/session?limit=x", "/nowhere"])
    for (const headers of [{}, wrong]) {
      const answer = await get(path, headers)
      expect([answer.status, await answer.text()]).toEqual([401, ""])
    }
  expect((await get("/nowhere")).status).toBe(404)
})

test("what nobody has built says so by name", async () => {
  const answer = await get("/sync/start", server.headers)
  expect(answer.status).toBe(404)
  const post = await fetch(`${server.url}/sync/start`, { method: "POST", headers: server.headers })
  expect([post.status, await post.json()]).toEqual([
    501,
    { name: "NotBuiltError", data: { message: "Not built yet: sync.start" } },
  ])
})
