import { expect, test } from "vitest"
import { checkShell } from "./bridge.ts"

test("the shell does what every bridge must do", async () => {
  const outcome = Object.entries(await checkShell())
  expect(outcome.filter(([, result]) => result !== "passed")).toEqual([])
})
