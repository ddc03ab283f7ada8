// The next test file may run in this process, and begins as if it were the first.
import { afterAll, vi } from "vitest"
import { isGiven, leaveHome } from "./home.ts"

const listeners = process.listeners("exit")

afterAll(async () => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.unstubAllEnvs()
  for (const listener of process.listeners("exit")) if (!listeners.includes(listener)) process.off("exit", listener)
  if (!isGiven) leaveHome()
  await vi.dynamicImportSettled() // its modules would get into the next file
  vi.resetModules()
  Reflect.deleteProperty(globalThis, "Solid$$") // by which the next copy of the framework would complain of this one
})
