import { expect, test, vi } from "vitest"
import { whenFree } from "./when-free.ts"

test.each([
  ["win32", "EPERM", 3, "done"],
  ["win32", "EBUSY", 100, "EBUSY"],
  ["win32", "ENOENT", 1, "ENOENT"],
  ["linux", "EPERM", 1, "EPERM"],
])("on %s a change that fails with %s %d times ends with %s", async (platform, code, times, expected) => {
  vi.useFakeTimers()
  let failures = 0
  const change = async () => {
    if (failures++ < times) throw Object.assign(new Error(code), { code })
    return "done"
  }
  const result = whenFree(platform, change).catch((error: Error) => error.message)
  await vi.runAllTimersAsync()
  expect(await result).toBe(expected)
  vi.useRealTimers()
})
