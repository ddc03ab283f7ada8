import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, onTestFinished, test } from "vitest"
import { checkBridge } from "./bridge-contract.ts"
import { fakeShell } from "./bridge.ts"

test("the fake does what every bridge must do", async () => {
  const folder = mkdtempSync(join(tmpdir(), "bridge-"))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const start = () => fakeShell(join(folder, "shell"), { delay: 20 })
  let shell = start()
  const outcome = await checkBridge({
    folder,
    open: async () => shell.window().bridge,
    restart: async () => void (shell = start()),
    choose: (answer) => answer && shell.answers.push(answer),
  })
  const wrong = Object.entries(outcome).filter(([, result]) => !["passed", "not tried"].includes(result))
  expect(wrong).toEqual([])
  expect(Object.values(outcome).filter((result) => result === "passed").length).toBeGreaterThan(70)
})
