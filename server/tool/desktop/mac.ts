// The desktop of macOS, through the control program that the application ships.
import { mkdtemp, readFile, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { DesktopInputSettings } from "../../../contract/desktop-input.ts"
import { settings } from "../settings.ts"
import { askProgram, runProgram } from "./program.ts"
import { namesWindow, windowOf, type DesktopRequest, type ProgramCall, type Screenshot } from "./request.ts"
import { pause, runAct, waitWith } from "./steps.ts"

const limits = settings.desktop

export const runMacDesktop: ProgramCall = async (request, timeoutMs, signal) => {
  const program = process.env.CORVANE_MAC_DESKTOP_CONTROL
  if (!program) throw new Error("Системный помощник управления рабочим столом доступен в приложении Corvane для macOS.")
  return askProgram("macOS", [program], request, { timeoutMs, signal })
}

export const waitForMacDesktop = waitWith("macOS", runMacDesktop)

const runSystemProgram = async (argv: string[], timeoutMs: number, signal?: AbortSignal) => {
  const { code, stdout, stderr } = await runProgram(argv, { timeoutMs, signal })
  if (code !== 0) throw new Error(stderr.trim() || `${argv[0]} ended with code ${code}.`)
  return stdout
}

const imageSize = async (file: string, signal?: AbortSignal) => {
  const argv = [settings.desktop.sips, "-g", "pixelWidth", "-g", "pixelHeight", file]
  const text = await runSystemProgram(argv, limits.quickTimeout, signal)
  const side = (pattern: RegExp) => Number(pattern.exec(text)?.[1] ?? 0)
  return { width: side(/pixelWidth:\s*(\d+)/), height: side(/pixelHeight:\s*(\d+)/) }
}

const visibleWindow = async (request: DesktopRequest, signal?: AbortSignal) => {
  const target = windowOf(request)
  if (request.focus) await runMacDesktop({ op: "window_op", action: "focus", ...target }, limits.slowTimeout, signal)
  const window = await runMacDesktop({ op: "resolve", ...target }, limits.slowTimeout, signal)
  if (window?.rect && window.handle && !window.minimized) return window
  throw new Error(
    "Не удалось определить видимое системное окно для снимка. Откройте его или сделайте снимок основного экрана.",
  )
}

export const darwinScreenshot = async (request: DesktopRequest, signal?: AbortSignal): Promise<Screenshot> => {
  const folder = await mkdtemp(join(tmpdir(), "corvane-shot-"))
  const rawFile = join(folder, "raw.png")
  const file = join(folder, "out.jpg")
  try {
    const window = request.scope === "window" ? await visibleWindow(request, signal) : undefined
    const area = window?.rect ?? (await runMacDesktop({ op: "display" }, limits.quickTimeout, signal))
    await runMacDesktop({ op: "capture", handle: window?.handle, destination: rawFile }, limits.captureTimeout, signal)
    const raw = await imageSize(rawFile, signal)

    const { sips, jpegQuality, imageSide } = settings.desktop
    const maxSize = typeof request.maxSize === "number" ? request.maxSize : imageSide
    const resample = maxSize > 0 && Math.max(raw.width, raw.height) > maxSize ? ["-Z", `${maxSize}`] : []
    const format = ["-s", "format", "jpeg", "-s", "formatOptions", `${jpegQuality}`]
    await runSystemProgram([sips, ...format, ...resample, rawFile, "--out", file], limits.slowTimeout, signal)
    const converted = await imageSize(file, signal)

    const width = converted.width || raw.width
    const height = converted.height || raw.height
    const screenWidth = area.width || raw.width
    const screenHeight = area.height || raw.height
    const scale = (units: number, pixels: number) => Number((units / Math.max(1, pixels)).toFixed(6))
    return {
      mimeType: "image/jpeg",
      base64: await readFile(file, "base64"),
      width,
      height,
      originX: area.x,
      originY: area.y,
      screenWidth,
      screenHeight,
      scaleX: scale(screenWidth, width),
      scaleY: scale(screenHeight, height),
      windowTitle: window?.title ?? null,
      windowHandle: window?.handle ?? null,
      windowPid: window?.pid ?? null,
    }
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}

const readClipboard = async (signal?: AbortSignal): Promise<string> =>
  (await runMacDesktop({ op: "act", action: "clipboard_get" }, limits.quickTimeout, signal)).text ?? ""
const writeClipboard = (text: string, signal?: AbortSignal) =>
  runMacDesktop({ op: "act", action: "clipboard_set", text }, limits.quickTimeout, signal)

/** By pasting: key codes depend on the keyboard's layout, the clipboard doesn't. */
const type = async (request: DesktopRequest, input: DesktopInputSettings, timeoutMs: number, signal?: AbortSignal) => {
  const { name, automationId, x, y, text = "", expectedWindowRect } = request
  const inBackground = input.executionMode === "background"
  const namesElement = Boolean(name || automationId)
  if (inBackground && namesElement && !request.submit)
    return runMacDesktop({ ...request, ...input, op: "act", action: "type_value" }, timeoutMs, signal)
  if (inBackground && !namesWindow(request)) throw new Error("Укажите целевое окно для фонового ввода.")

  const { handle, pid } = await runMacDesktop({ op: "resolve", ...windowOf(request) }, limits.quickTimeout, signal)
  const target = { ...input, handle, pid, title: handle ? undefined : request.title }
  if (namesElement || (x !== undefined && y !== undefined)) {
    const place = { name, automationId, x, y, expectedWindowRect }
    await runMacDesktop({ ...target, ...place, op: "act", action: "focus_input" }, limits.slowTimeout, signal)
  } else if (!inBackground)
    await runMacDesktop({ ...target, op: "window_op", action: "focus" }, limits.quickTimeout, signal)

  const press = (keys: string) =>
    runMacDesktop({ ...target, op: "act", action: "keys", keys, preserveFocus: true }, limits.quickTimeout, signal)
  const saved = await readClipboard(signal)
  try {
    await writeClipboard(text, signal)
    if (request.clear) await press("cmd+a")
    await press("cmd+v")
    await pause(settings.desktop.afterPaste, signal)
    if (request.submit) await press("enter")
  } finally {
    await writeClipboard(saved).catch(() => {}) // without the signal: a stopped call restores it too
  }
  return { action: "type", length: text.length, pasted: true, submitted: Boolean(request.submit) }
}

export const runDarwinAct = (
  request: DesktopRequest,
  input: DesktopInputSettings,
  timeoutMs: number,
  signal?: AbortSignal,
) => {
  const perform = async (step: DesktopRequest) => {
    const { action } = step
    if (action === "type") return type(step, input, timeoutMs, signal)
    if (action === "clipboard_get") return { action, text: await readClipboard(signal) }
    if (action !== "clipboard_set") return runMacDesktop({ ...step, ...input, op: "act" }, timeoutMs, signal)
    await writeClipboard(step.text ?? "", signal)
    return { action, ok: true }
  }
  return runAct(request, perform, signal)
}

export const darwinLaunch = async (
  { target = "", executionMode }: DesktopRequest,
  ms: number,
  signal?: AbortSignal,
) => {
  if (target.startsWith("-")) throw new Error('What is launched must not begin with "-".')
  const background = executionMode === "background" ? ["-g"] : []
  const application = target.includes("/") || /^https?:/i.test(target) ? [] : ["-a"]
  await runSystemProgram([settings.desktop.open, ...background, ...application, target], ms, signal)
}
