// The shell's side of `window.api`.
import { bridgeMembers, type BridgeCalls } from "../../contract/bridge.ts"
import type { Application } from "../main/application.ts"
import type { Member, Sender } from "../platform/types.ts"
import { fileCalls } from "./files.ts"
import { laterCalls } from "./later.ts"
import { startCalls } from "./start.ts"
import { storageCalls } from "./storage.ts"
import { windowCalls } from "./window.ts"

/** Handlers of some calls: each gets the window that asks, and then the call's own arguments. */
export type Handlers<Name extends keyof BridgeCalls> = {
  [Call in Name]: (
    from: Sender,
    ...args: Parameters<BridgeCalls[Call]>
  ) => ReturnType<BridgeCalls[Call]> | Promise<ReturnType<BridgeCalls[Call]>>
}

export const registerBridge = (application: Application): void => {
  const { ipc, menus, windows } = application.platform
  const frame = { value: { system: windows.systemFrame, menu: menus.native } }
  const members = Object.entries(bridgeMembers).map(([name, kind]): [string, Member] => [
    name,
    kind === "value" ? frame : kind,
  ])
  ipc.expose(Object.fromEntries(members))

  const handlers: Partial<Handlers<keyof BridgeCalls>> = {
    ...laterCalls,
    ...startCalls(application),
    ...storageCalls(application),
    ...fileCalls(application),
    ...windowCalls(application),
  }
  for (const [name, handler] of Object.entries(handlers)) ipc.handle(name, handler)
}
