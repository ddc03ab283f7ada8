import type { BridgeCalls } from "../../contract/bridge.ts"
import type { Sender } from "../platform/types.ts"

/** Handlers of some calls: each gets the window that asks, and then the call's own arguments. */
export type Handlers<Name extends keyof BridgeCalls> = {
  [Call in Name]: (
    from: Sender,
    ...args: Parameters<BridgeCalls[Call]>
  ) => ReturnType<BridgeCalls[Call]> | Promise<ReturnType<BridgeCalls[Call]>>
}
