import type { BridgeCalls } from "../../contract/bridge.ts"
import type { Application } from "../main/running.ts"
import { buildLogTail, exportDebugLogArchive } from "../main/support/debug-logs.ts"
import { readRelayDevice, type RelayDevice } from "../main/support/relay-device.ts"
import type { Handlers } from "./handler.ts"

/** Updates, and what goes to the maker when something is wrong. */
export const supportCalls = (application: Application) => {
  const { platform, desktopLog, updater, telemetry } = application
  const { app, ipc } = platform
  let device: RelayDevice | undefined
  ipc.onSubscribe("updater.subscribe", ({ window }) =>
    updater.subscribe((state) => ipc.push(window, "updater.subscribe", state)),
  )
  return {
    "updater.check": () => updater.check(),
    "updater.install": () => updater.install(),
    exportDebugLogs: () => exportDebugLogArchive(application),
    recordFatalRendererError({ window }, { error, url }) {
      desktopLog.log("window", "fatal renderer error", { window: window.id, error, url }, "error")
      telemetry.reportError("fatal_renderer_error", "renderer", error)
    },
    submitBugReport: async (_, report) => telemetry.submitBugReport(report, await buildLogTail(application)),
    getRelayState: () => ({ deviceId: (device ??= readRelayDevice(app.dir("userData"))).deviceId }),
    requestNewRelayCode() {
      throw new Error("Pairing a phone is not available")
    },
  } satisfies Partial<Handlers<keyof BridgeCalls>>
}
