import { expect, test } from "vitest"
import { checkLive } from "./live.ts"

test("a page follows its server through a crash, waiting sessions and new settings", async () => {
  const lines: string[] = []
  const names = ["killed", "waiting", "configuration"]
  expect(await checkLive((line) => lines.push(line), names), lines.join("\n")).toBe(true)
})
