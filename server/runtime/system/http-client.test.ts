import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { Effect } from "effect"
import { HttpClient, HttpClientRequest } from "effect/http"
import { expect, test } from "vitest"
import { compile } from "../node.ts"
import { Slug } from "../slug.ts"
import { httpClientNode } from "./http-client.ts"

test("short failures are tried again, but never what could happen twice", async () => {
  const asked: string[] = []
  const server = createServer((request, response) => {
    asked.push(`${request.method} ${request.url}`)
    response.statusCode = request.url === "/missing" ? 404 : asked.length < 3 || request.method === "POST" ? 503 : 200
    response.end("fine")
  }).listen(0, "127.0.0.1")
  await once(server, "listening")
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const send = (request: HttpClientRequest.HttpClientRequest) =>
    Effect.runPromise(
      HttpClient.execute(request).pipe(
        Effect.flatMap((response) => response.text),
        Effect.provide(compile(httpClientNode)),
      ),
    )
  expect(await send(HttpClientRequest.get(`${base}/busy`))).toBe("fine")
  await expect(send(HttpClientRequest.get(`${base}/missing`))).rejects.toThrow("404")
  await expect(send(HttpClientRequest.post(`${base}/pay`))).rejects.toThrow("503")
  expect(asked).toEqual(["GET /busy", "GET /busy", "GET /busy", "GET /missing", "POST /pay"])
  server.close()
})

test("a slug is fit for a folder, whatever the text", () => {
  expect(Slug.from("  Fix: the Login/Form!  ")).toBe("fix-the-login-form")
  expect(Slug.from("Новая форма")).toBe("новая-форма")
  expect(Slug.from("../..")).toMatch(/^[a-z]+-[a-z]+$/)
})
