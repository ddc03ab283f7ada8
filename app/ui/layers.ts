import { createEffect, onCleanup, untrack } from "solid-js"

/** Dialogs lie ten apart; the other layers are in tokens.css. Menus and toasts lie above every dialog. */
export const dialogLayer = (depth: number): number => 50 + 10 * depth

/** For what opens above a dialog: the dialog hides all the rest of the page from screen readers. */
export const aboveDialogs = { "data-kb-top-layer": "" } as const

interface OpenThing {
  escape?: ((event: KeyboardEvent) => void) | undefined
}

// in the order in which they opened
const openThings: OpenThing[] = []

const onKeyDown = (event: KeyboardEvent) => {
  if (event.key !== "Escape") return
  // this Escape belongs to the input method, not to what is open
  if (event.isComposing) return event.stopPropagation()
  const top = openThings.at(-1)
  if (!top?.escape) return
  top.escape(event)
  event.preventDefault()
  event.stopPropagation()
}

/**
 * Enters a dialog, menu, select or popover among the things that are open; the answer takes it out again. An Escape
 * reaches only the one that opened last: through `escape`, or, without it, by the headless kit's own key handling.
 */
export const enterOpenThing = (escape?: (event: KeyboardEvent) => void): (() => void) => enter({ escape })

const enter = (thing: OpenThing): (() => void) => {
  if (openThings.push(thing) === 1) window.addEventListener("keydown", onKeyDown, true)
  return () => {
    const index = openThings.indexOf(thing)
    if (index < 0) return
    openThings.splice(index, 1)
    if (!openThings.length) window.removeEventListener("keydown", onKeyDown, true)
  }
}

/** `enterOpenThing` for as long as `open` holds. The answer tells whether nothing has opened since. */
export const useOpenThing = (open: () => boolean, escape?: (event: KeyboardEvent) => void): (() => boolean) => {
  const thing: OpenThing = { escape }
  createEffect(() => {
    if (open()) onCleanup(enter(thing))
  })
  return () => openThings.at(-1) === thing
}

/** Enters what it stands in among the things that are open, for as long as it stands there. */
export const OpenThing = (props: { escape?: (() => void) | undefined }): null => {
  onCleanup(enterOpenThing(untrack(() => props.escape)))
  return null
}

/** By menu, what had the focus when it opened. */
export const openedFrom = new WeakMap<Element, Element | null>()
