// Who presses Enter twice for one of the page's own commands means it once. The command may have put a prompt into the
// field by then, as an undo does, or opened a dialog with something chosen.
import { makeEventListener } from "@solid-primitives/event-listener"
import { createComputed, on } from "solid-js"
import { useDialog } from "../../ui/overlays/dialog-stack.tsx"
import { settings } from "../settings.ts"

const modifiers = ["Shift", "Control", "Alt", "Meta"]

/** The function that it gives tells that such a command begins. Whatever is typed after it, or pressed, counts again. */
export const useSecondEnter = (): (() => void) => {
  const dialog = useDialog()
  let begun: number | undefined
  /** Who has clicked on the command means the Enter that follows. */
  let isByEnter = false
  let opened = -Infinity
  createComputed(
    on(
      () => dialog.active,
      (active) => active && (opened = performance.now()),
    ),
  )
  const isStray = ({ key, repeat }: KeyboardEvent) => {
    if (key !== "Enter" || begun === undefined) return false
    const now = performance.now()
    const isFresh = opened > begun && now - opened < settings.FRESH_DIALOG_MS
    return repeat || isFresh || now - begun < settings.SECOND_ENTER_MS
  }
  const listen = { capture: true }
  for (const type of ["pointerdown", "input"] as const)
    makeEventListener(
      document,
      type,
      () => {
        begun = undefined
        isByEnter = false
      },
      listen,
    )
  makeEventListener(
    document,
    "keydown",
    (event) => {
      if (modifiers.includes(event.key)) return
      isByEnter = event.key === "Enter"
      if (!isStray(event)) return void (begun = undefined)
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    listen,
  )
  return () => (begun = isByEnter ? performance.now() : undefined)
}
