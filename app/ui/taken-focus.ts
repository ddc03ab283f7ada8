import { marks } from "./icons/marks.ts"

/** Somebody writes in a field, the terminal for one, or uses what lies open above the page: the keys are for that. */
export const isFocusTaken = (): boolean => {
  const focused = document.activeElement
  if (!(focused instanceof HTMLElement)) return false
  const field = `input, textarea, select, iframe, ${marks.preventAutofocus}, ${marks.overlay}`
  return focused.isContentEditable || focused.shadowRoot !== null || focused.closest(field) !== null
}
