// Windows and controls as the model reads them: a line each.
import type { DesktopBounds } from "../../../contract/desktop-target.ts"

export interface DesktopWindow {
  readonly title: string
  readonly process?: string | null
  readonly bundleIdentifier?: string | null
  readonly pid?: number | null
  readonly handle?: number | null
  /** Absent while it is minimized. */
  readonly rect?: DesktopBounds | null
  readonly active?: boolean
  readonly minimized?: boolean
  readonly elevated?: boolean
}

export interface DesktopElement {
  readonly type: string
  readonly name?: string | null
  readonly automationId?: string | null
  readonly cx?: number | null
  readonly cy?: number | null
  readonly value?: string | null
  readonly toggleState?: string | null
  readonly enabled?: boolean
}

const longestValue = 120
const words = (...all: unknown[]) => all.filter(Boolean).join(" ")

export const formatWindow = ({ title, process, bundleIdentifier, pid, handle, rect, ...state }: DesktopWindow) => {
  const flags = [state.active && "active", state.minimized && "minimized", state.elevated && "admin/UAC"].filter(
    Boolean,
  )
  return words(
    `- "${title}" | proc=${process || "?"}`,
    bundleIdentifier && `bundle=${bundleIdentifier}`,
    `pid=${pid ?? "?"} handle=${handle ?? "?"}`,
    rect ? `[${rect.x},${rect.y} ${rect.width}x${rect.height}]` : "[minimized]",
    flags.length && `(${flags.join(",")})`,
  )
}

export const formatElement = ({ type, name, automationId, cx, cy, value, toggleState, enabled }: DesktopElement) =>
  words(
    `- ${type}`,
    name && `name="${name}"`,
    automationId && `id="${automationId}"`,
    typeof cx === "number" && typeof cy === "number" && `center=(${cx},${cy})`,
    value && `value="${value.replace(/\s+/g, " ").slice(0, longestValue)}"`,
    toggleState && `toggle=${toggleState}`,
    enabled === false && "disabled",
  )
