import { Cause, Effect } from "effect"
import type { GlobalEvent } from "../../../contract/event.ts"
import { logFile } from "../log.ts"

type Listener = (event: GlobalEvent) => void
const listeners = new Set<Listener>()

/** Events of the whole process, handed over inside the call of `emit`, in the order in which they are emitted. */
export const GlobalBus = {
  on(_: "event", listener: Listener) {
    listeners.add(listener)
  },
  off(_: "event", listener: Listener) {
    listeners.delete(listener)
  },

  emit(_: "event", event: GlobalEvent) {
    for (const listener of listeners)
      try {
        listener(event)
      } catch (error) {
        const report = Effect.logError("Global event listener failed", Cause.die(error))
        Effect.runFork(Effect.provide(report, logFile))
      }
  },
}
