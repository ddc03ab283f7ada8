import type { BridgeCalls } from "../../contract/bridge.ts"
import { createMacAccess } from "../main/control/mac-access.ts"
import { createLaunchers } from "../main/launchers.ts"
import type { Application } from "../main/running.ts"
import type { Handlers } from "./handler.ts"

/** What only Windows or macOS has. */
export const systemCalls = (application: Application) => {
  const mac = createMacAccess(application, application.localServer.probeMacDesktopAccess)
  const { launchBrowser, openVoiceTyping } = createLaunchers()
  return {
    "macDesktopAccess.status": mac.status,
    "macDesktopAccess.diagnose": mac.diagnoseMacDesktopAccess,
    "macDesktopAccess.openSettings": ({ window }, permission) => window.isFocused() && mac.openSettings(permission),
    openBrowserBridgeSettings: (_, target) => launchBrowser(target),
    openVoiceInput: openVoiceTyping,
  } satisfies Partial<Handlers<keyof BridgeCalls>>
}
