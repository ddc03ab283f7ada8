import type { BridgeCalls, BridgeSubscriptions } from "../../contract/bridge.ts"

/** Which package of work brings the members that nobody answers yet. */
export const awaited: Partial<Record<keyof BridgeCalls | keyof BridgeSubscriptions, "D5" | "D6">> = {
  "updater.check": "D5",
  "updater.install": "D5",
  exportDebugLogs: "D5",
  recordFatalRendererError: "D5",
  submitBugReport: "D5",
  "macDesktopAccess.status": "D6",
  "macDesktopAccess.diagnose": "D6",
  "macDesktopAccess.openSettings": "D6",
  openBrowserBridgeSettings: "D6",
  openVoiceInput: "D6",
  "wslServers.getState": "D6",
  "wslServers.probeRuntime": "D6",
  "wslServers.refreshDistros": "D6",
  "wslServers.installWsl": "D6",
  "wslServers.installDistro": "D6",
  "wslServers.probeAddable": "D6",
  "wslServers.installKestrune": "D6",
  "wslServers.openTerminal": "D6",
  "wslServers.addServer": "D6",
  "wslServers.removeServer": "D6",
  "wslServers.startServer": "D6",
  "wslServers.subscribe": "D6",
}

export const laterCalls = Object.fromEntries(
  Object.entries(awaited).map(([name, work]) => [
    name,
    () => {
      throw new Error(`${name} isn't built yet: it comes with ${work}`)
    },
  ]),
)
