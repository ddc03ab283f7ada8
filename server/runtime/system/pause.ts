import { setImmediate } from "node:timers/promises"
import { longestStretch } from "../settings.ts"

/**
 * For a loop of small synchronous steps, which cost a fraction of those that change the thread: awaited after each of
 * them, it lets everybody else have their turn now and then.
 */
export const makePause = () => {
  let end = performance.now() + longestStretch
  return async () => {
    if (performance.now() < end) return
    await setImmediate()
    end = performance.now() + longestStretch
  }
}
