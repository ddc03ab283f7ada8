// The steps by which a queued prompt reaches its session: at most once, and not into a turn that should go on.
import type { SessionStatus } from "../../../contract/session.ts"

export const resolveFollowupDelivery = (input: {
  readonly working: boolean
  /** A prompt can join the turn that runs. */
  readonly canSteer: boolean
  /** The user has asked for it. */
  readonly manual: boolean
  readonly command: boolean
}): "send" | "steer" | "wait" => {
  if (!input.working) return "send"
  if (input.canSteer && !input.command) return "steer"
  return input.manual ? "send" : "wait"
}

interface FollowupDelivery {
  readonly manual: boolean
  readonly steer: boolean
  readonly getStatus: () => Promise<SessionStatus | undefined>
  readonly setStatus: (status: SessionStatus) => void
  readonly interrupt: () => Promise<unknown>
  /** Whether it may follow, by itself, on the answer before. */
  readonly mayGoOn: () => Promise<boolean>
  /** Rejects unless the server says yes or no. */
  readonly hasMessage: () => Promise<boolean>
  readonly markFailed: () => Promise<void> | void
  readonly send: () => Promise<boolean>
}

/** True when the prompt counts as delivered, false when it has to wait. */
export const dispatchFollowupDelivery = async (input: FollowupDelivery): Promise<boolean> => {
  const { manual, steer } = input
  // before any interrupt: the turn that runs may be this very prompt's
  if (await input.hasMessage()) return true
  const status = steer ? undefined : await input.getStatus()
  if (status && status.type !== "idle") {
    if (!manual) {
      input.setStatus(status)
      return false
    }
    await input.interrupt()
  }
  if (!manual && !(await input.mayGoOn())) return false
  await input.markFailed() // first: if the page ends now, nobody knows whether it has left
  return input.send()
}
