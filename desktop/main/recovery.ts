// What the user can do about a window whose page didn't load, has crashed or hangs.
import type { NativeTextKey } from "../../contract/native-texts.ts"
import { schemeOrigin } from "../../contract/origins.ts"
import type { AppWindow } from "../platform/types.ts"
import { settings } from "../settings.ts"
import type { Services } from "./services.ts"
import { exportDebugLogArchive } from "./support/debug-logs.ts"
import { createUnresponsiveSampler } from "./unresponsive-sampler.ts"

type Trouble = "loadFailed" | "terminated" | "unresponsive"
type Sampler = ReturnType<typeof createUnresponsiveSampler>

const labels = {
  relaunch: "desktop.recovery.action.relaunch",
  "export-logs": "desktop.recovery.action.exportLogs",
  quit: "desktop.recovery.action.quit",
  "keep-waiting": "desktop.recovery.action.keepWaiting",
} as const satisfies Record<string, NativeTextKey>

const aborted = -3

interface About {
  /** Missing when the whole browser has gone. */
  window?: AppWindow
  sampler?: Sampler
  /** Tells that the trouble is over. */
  signal?: AbortSignal
  /** Brings back what the user has lost while the server works on. Where it rejects, everything starts anew. */
  restore?: () => Promise<unknown>
}

/** Asks the user, and does what they choose. */
export const offerRecovery = async (
  services: Services,
  trouble: Trouble,
  values: Record<string, unknown>,
  { window, sampler, signal, restore = () => Promise.reject(new Error("There is no other way")) }: About = {},
): Promise<void> => {
  const { platform, desktopLog, nativeText } = services
  const hangs = trouble === "unresponsive"
  const actions = ["relaunch", "export-logs", hangs ? "keep-waiting" : "quit"] as const
  /** Links that a page in trouble doesn't hear of. They lead somewhere and do nothing: twice is no harm. */
  const links: string[] = []
  const answered = new AbortController()
  const over = AbortSignal.any([answered.signal, ...(signal ? [signal] : [])])
  const relaunch = () => {
    answered.abort()
    return restore().catch(() => platform.app.relaunch(links))
  }
  const off = platform.app.onArguments((list) => {
    links.push(...list)
    if (!window && !answered.signal.aborted) void relaunch() // who starts the application again has answered
  })
  try {
    while ((!window || window.alive) && !over.aborted) {
      const chosen = await platform.dialogs.message({
        ...(window && { owner: window }),
        kind: "warning",
        title: platform.app.name,
        message: nativeText(`desktop.recovery.${trouble}`),
        detail: nativeText(`desktop.recovery.${trouble}.detail`, values),
        buttons: actions.map((action) => nativeText(labels[action])),
        default: hangs ? 2 : 0, // it may come while somebody types, and have their next Enter
        cancel: 2,
        signal: over,
      })
      const action = actions[chosen]
      if (window && !window.alive) return // the dialog went with it: nobody has answered
      if (over.aborted || !action || action === "keep-waiting") return
      const wasSampling = sampler?.stopAndFlush()
      if (action === "relaunch") return void (await relaunch())
      if (action === "quit") return platform.app.quit()
      await exportDebugLogArchive(services).catch((error: unknown) =>
        desktopLog.log("main", "failed to export debug logs", { error }, "error"),
      )
      if (hangs && wasSampling && !signal?.aborted) sampler?.start()
    }
  } finally {
    off()
  }
}

export const installRecoveryHandlers = (services: Services, window: AppWindow, id: string) => {
  const { desktopLog, nativeText } = services
  const { page } = window
  const sampler = createUnresponsiveSampler(window, id, desktopLog)
  const report = (message: string, fields: object = {}) =>
    desktopLog.log("window", message, { window: id, currentUrl: page.url(), ...fields }, "error")
  let restored = -Infinity
  const restore = async () => {
    const since = performance.now() - restored
    if (since < settings.pageSettled) throw new Error("The page has failed again")
    restored = performance.now()
    await page.load(`${schemeOrigin}/index.html`)
  }
  let asking: Promise<void> | undefined
  const offer = (trouble: Trouble, values: Record<string, unknown> = {}, signal?: AbortSignal) => {
    // a page that hangs would keep out the next one
    const about = { window, sampler, ...(signal ? { signal } : { restore }) }
    asking ??= offerRecovery(services, trouble, { window: page.title() || id, ...values }, about)
      .catch((error: unknown) => report("recovery dialog failed", { error }))
      .finally(() => (asking = undefined))
  }
  let hang: AbortController | undefined

  page.on("loadFailed", ({ url, code, description, mainFrame, provisional }) => {
    const event = provisional ? "did-fail-provisional-load" : "did-fail-load"
    report("renderer load failed", { event, code, description, url, mainFrame })
    if (mainFrame && code !== aborted) offer("loadFailed", { url, code, description })
  })
  page.on("committed", ({ url, httpStatus }) => {
    if (httpStatus < 400) return
    report("renderer load failed", { event: "committed", code: httpStatus, url, mainFrame: true })
    offer("loadFailed", { url, code: httpStatus, description: "" })
  })
  page.on("gone", async ({ reason, exitCode }) => {
    sampler.stopAndFlush()
    report("renderer process gone", { reason, exitCode })
    hang?.abort() // there is nothing to wait for any more
    await asking
    offer("terminated", { reason, code: exitCode ?? nativeText("desktop.recovery.unknown") })
  })
  page.on("unresponsive", () => {
    report("renderer unresponsive")
    sampler.start()
    hang = new AbortController()
    offer("unresponsive", {}, hang.signal)
  })
  page.on("responsive", () => {
    report("renderer responsive")
    hang?.abort()
    sampler.stopAndFlush()
  })
  page.on("console", ({ level, message, source, line }) => {
    if (/terminal/i.test(message + source))
      desktopLog.log("pty", "console", { window: id, level, message, line, source })
  })
  page.on("bridgeFailed", ({ error }) => desktopLog.log("preload", "preload error", { window: id, error }, "error"))
  window.onChange((what) => {
    if (what === "closed") sampler.stopAndFlush()
  })
}
