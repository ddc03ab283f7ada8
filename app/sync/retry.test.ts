import { expect, test, vi } from "vitest"
import { retry } from "./retry.ts"

test.each<[unknown, number]>([
  [new TypeError("Failed to fetch"), 3],
  ["ECONNRESET", 3],
  [new Error("Session not found"), 1],
  [undefined, 1],
])("%s: %i attempts", async (error, attempts) => {
  vi.useFakeTimers()
  const times: number[] = []
  const start = performance.now()
  const task = async () => {
    times.push(performance.now() - start)
    throw error
  }
  const result = retry(task).catch((error: unknown) => [error])
  await vi.runAllTimersAsync()
  expect(await result).toEqual([error])
  expect(times).toEqual([0, 500, 1500].slice(0, attempts))
  vi.useRealTimers()
})
