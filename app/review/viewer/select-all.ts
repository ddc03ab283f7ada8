// "Select all" in a viewer means its whole text, of which the page has only the part in sight.
import { makeEventListener } from "@solid-primitives/event-listener"
import { isEditableTarget, normalizeKey } from "../../settings/keybind.ts"
import type { Rows } from "./rows.ts"

/** Of a diff the new text, unless nothing is left of it. */
const wholeText = (rows: Rows): string => {
  const lines = rows.lines("additions").size ? rows.lines("additions") : rows.lines("deletions")
  return [...lines.values()].map((line) => line.replace(/\r?\n$/, "")).join("\n")
}

/** Listens until its owner ends. */
export const selectAllByKeys = (wrapper: HTMLElement, rows: () => Rows | undefined): void => {
  let hasAll = false
  makeEventListener(wrapper, "keydown", (event) => {
    if (!(event.ctrlKey || event.metaKey) || isEditableTarget(event.composedPath()[0] ?? null)) return
    const key = normalizeKey(event)
    if (key !== "a") return void (hasAll &&= key === "c" || /^(control|meta)$/.test(key))
    event.preventDefault()
    event.stopPropagation()
    getSelection()?.selectAllChildren(wrapper)
    hasAll = true
  })
  makeEventListener(wrapper, "pointerdown", () => (hasAll = false))
  makeEventListener(wrapper, "focusout", () => (hasAll = false))
  // before what the page makes of a copy by itself
  makeEventListener(
    document,
    "copy",
    (event) => {
      const shown = hasAll ? rows() : undefined
      if (!shown) return
      event.clipboardData?.setData("text/plain", wholeText(shown))
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    { capture: true },
  )
}
