import { expect, test } from "vitest"
import { checkClient } from "./client.ts"

test("a page talks to a real server, and to one that fails", async () => {
  const lines: string[] = []
  expect(await checkClient((line) => lines.push(line)), lines.join("\n")).toBe(true)
})
