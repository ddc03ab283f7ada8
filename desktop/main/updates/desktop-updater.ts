// The application's own updater, and the menu's check with its dialogs.
import { isRecord } from "../../../contract/record.ts"
import type { Platform } from "../../platform/types.ts"
import { settings } from "../../settings.ts"
import { isUpdateEligible } from "../launch.ts"
import type { LocalServer } from "../local-server.ts"
import type { MayEndWork } from "../ongoing-work.ts"
import type { Services } from "../services.ts"
import { createUpdater, type Updater } from "./updater.ts"

export const createDesktopUpdater = (
  services: Services,
  server: Pick<LocalServer, "pause" | "resume">,
  mayEndWork: MayEndWork,
  enabled = isUpdateEligible(services.platform.app),
): Updater => {
  const { platform, desktopLog, settingsStore } = services
  const { log } = desktopLog.scoped("updater")
  const currentVersion = platform.app.version
  const store = settingsStore("kestrune.updater")
  let onProgress = (_percent: number) => {}
  if (enabled)
    log("auto updater configured", { channel: "latest", allowPrerelease: false, allowDowngrade: false, currentVersion })
  const answers = { end: "desktop.updater.dialog.restart", goOn: "desktop.updater.dialog.later" } as const

  return createUpdater({
    enabled,
    mayInstall: () => mayEndWork(answers),
    currentVersion,
    onDownloadProgress: (listener) => (onProgress = listener),
    backend: {
      checkForUpdates: () => platform.updates.check(),
      downloadUpdate: () => platform.updates.download(onProgress),
      quitAndInstall: (stop) => quitAndInstall(platform, stop),
    },
    persistence: {
      async get() {
        const record = await store.get("ready")
        return isRecord(record) && typeof record.version === "string" ? { version: record.version } : undefined
      },
      set: (record) => store.set("ready", record),
      clear: () => store.delete("ready"),
    },
    stop: server.pause,
    resume: server.resume,
    log,
  })
}

/** Settles when the application has begun to end for the update. */
const quitAndInstall = async ({ app, updates }: Platform, stop: () => Promise<void>) => {
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const late = new AbortController()
  let timer: NodeJS.Timeout | undefined
  const ready = async () => {
    await stop()
    timer = setTimeout(() => {
      reject(new Error("Установщик не подтвердил запуск"))
      late.abort()
    }, settings.updateConfirmation)
  }

  const off = app.onQuitting((why) => void (why === "update" && resolve()))
  Promise.try(() => updates.install(ready, late.signal)).catch(reject)
  await promise.finally(() => {
    clearTimeout(timer)
    off()
  })
}

export const runInteractiveUpdateCheck = async (
  { platform, nativeText }: Services,
  updater: Updater,
): Promise<void> => {
  const state = await updater.check(true)
  const show = (what: "checkFailed" | "upToDate" | "ready", buttons = ["OK"]) =>
    platform.dialogs.message({
      kind: what === "checkFailed" ? "error" : "info",
      title: nativeText(`desktop.updater.dialog.${what}.title`),
      message: nativeText(`desktop.updater.dialog.${what}.message`, state),
      buttons,
      default: 0,
      cancel: buttons.length - 1,
    })
  if (state.status === "error") await show("checkFailed")
  if (state.status === "up-to-date") await show("upToDate")
  if (state.status !== "ready") return
  const answer = await show("ready", [
    nativeText("desktop.updater.dialog.restart"),
    nativeText("desktop.updater.dialog.later"),
  ])
  if (answer === 0) await updater.install()
}
