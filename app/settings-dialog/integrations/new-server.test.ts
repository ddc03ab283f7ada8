import { expect, test } from "vitest"
import { checkNewServer } from "./new-server.ts"

const check = (name: string, url: string) => checkNewServer({ name, url }, (name) => name === "taken")

test.each(["", "a".repeat(49), "-a", "_a", "a b", "сервер", "constructor", "prototype"])("%j is no name", (name) => {
  expect(check(name, "https://a.example")).toEqual({ problem: "nameInvalid" })
})

test.each([
  "http://192.168.0.2/mcp",
  "ftp://a.example",
  "/mcp",
  "https://me@a.example",
  "https://:x@a.example",
  "https://{a}.example",
])("%j is no address", (url) => expect(check("a", url)).toEqual({ problem: "urlInvalid" }))

test.each([
  [" HTTPS://A.Example ", "https://a.example/"],
  ["http://[::1]:8080/mcp", "http://[::1]:8080/mcp"],
  [
    "https://a.example/mcp?k={file:~/.ssh/id_rsa}#{env:A}",
    "https://a.example/mcp?k=%7Bfile:~/.ssh/id_rsa%7D#%7Benv:A%7D",
  ],
])("%j is saved as %j", (typed, url) => {
  expect([check(" toString ", typed), check("taken", typed)]).toEqual([
    { name: "toString", url },
    { problem: "duplicate" },
  ])
})
