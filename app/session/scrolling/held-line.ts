// Holds a line of the conversation where the reader has it, while the rows around it change their heights.
import { makeEventListener } from "@solid-primitives/event-listener"
import { createEffect, untrack, type Accessor } from "solid-js"
import { SCROLL_REST_MS } from "../settings.ts"

export const createHeldLine = (viewport: Accessor<HTMLElement | undefined>) => {
  let held: { element: Element; top: number } | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  const topOf = (root: HTMLElement, element: Element) =>
    element.getBoundingClientRect().top - root.getBoundingClientRect().top
  const hold = (element: Element) => {
    const root = untrack(viewport)
    if (root && element !== root) held = { element, top: topOf(root, element) }
  }
  const release = () => void (held = undefined)
  /** How far the line is from where the reader had it. Nothing without one. */
  const shift = (root: HTMLElement) => (held?.element.isConnected ? topOf(root, held.element) - held.top : undefined)

  /** Takes the first line that begins in the view: one that crosses its edge grows upward too when it wraps anew. */
  const look = () => {
    const root = untrack(viewport)
    if (!root?.isConnected) return
    const { left, top, width, height } = root.getBoundingClientRect()
    for (let part = 0.05; part < 1; part += 0.1) {
      const element = document.elementFromPoint(left + width / 2, top + part * height)
      if (element && root.contains(element) && topOf(root, element) >= 0) return hold(element)
    }
  }
  createEffect(() => {
    const root = viewport()
    if (!root) return
    // what is pressed is what the user looks at
    const onPress = ({ target }: Event) => target instanceof Element && hold(target)
    for (const type of ["pointerdown", "keydown"]) makeEventListener(root, type, onPress, { capture: true })
  })
  return {
    hold,
    release,
    /** For every scroll event. Most that aren't the user's leave the line where it was. */
    scrolled(root: HTMLElement) {
      const moved = shift(root)
      if (moved !== undefined && Math.abs(moved) < 2) return
      release()
      clearTimeout(timer)
      timer = setTimeout(look, SCROLL_REST_MS)
    },
    /** After rows have moved, and before that is painted. */
    keep(root: HTMLElement) {
      const moved = shift(root)
      if (moved !== undefined && Math.abs(moved) >= 1) root.scrollTop += moved
    },
  }
}
export type HeldLine = ReturnType<typeof createHeldLine>
