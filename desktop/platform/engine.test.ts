import { spawn } from "node:child_process"
import { once } from "node:events"
import { lstatSync, mkdtempSync, rmSync, symlinkSync } from "node:fs"
import { hostname, tmpdir } from "node:os"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { expect, onTestFinished, test } from "vitest"
import { prepareProfile } from "./engine.ts"

test.skipIf(process.platform === "win32")("only a browser on the profile is waited for", async () => {
  const profile = mkdtempSync(join(tmpdir(), "corvane-engine-"))
  onTestFinished(() => rmSync(profile, { recursive: true, force: true }))
  const lock = join(profile, "SingletonLock")
  const lockedBy = (pid: number) => symlinkSync(`${hostname()}-${pid}`, lock)

  lockedBy(1) // as after a restart of the computer, or in a home that was copied from a running account
  await prepareProfile(profile)
  expect(lstatSync(lock, { throwIfNoEntry: false })).toBeUndefined()

  const program = "setInterval(() => {}, 1000); console.log()"
  const browser = spawn(process.execPath, ["-e", program, "--", `--user-data-dir=${profile}`])
  onTestFinished(() => void browser.kill())
  await once(browser.stdout, "data") // right after the start, the system may not know its arguments yet
  lockedBy(browser.pid!)
  const ready = prepareProfile(profile)
  await sleep(200)
  expect(lstatSync(lock).isSymbolicLink()).toBe(true)
  browser.kill()
  await ready
  expect(lstatSync(lock, { throwIfNoEntry: false })).toBeUndefined()
})
