// What is typed while the field that it is for isn't there yet.
import { IS_MAC } from "../settings/keybind.ts"
import { isFocusTaken } from "../ui/taken-focus.ts"
import type { PromptStateValue } from "./prompt-state.ts"

/** Ends the wait before: what is typed now is for the newest page. */
let end = () => {}

/**
 * Holds the keys back from the page until then. Who uses Tab meanwhile, or clicks or uses a shortcut that leads to where
 * there is something to write in, has gone on elsewhere.
 */
export const typedUntil = async (ready: Promise<unknown>): Promise<string> => {
  end()
  const { promise, resolve } = Promise.withResolvers<void>()
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  const stop = (end = () => {
    listening.abort()
    resolve()
  })
  let text = ""
  let hasClicked = false
  const onKeyDown = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey, isComposing, target } = event
    if (hasClicked && isFocusTaken()) return stop()
    if (hasClicked && !text && (key === "Enter" || key === " ")) return // for the button that was clicked
    if (isComposing || /^(Control|Meta|Alt)$/.test(key)) return
    const isLetter = /^.$/u.test(key)
    if (key === "Tab") return stop()
    // who writes on afterwards, and nowhere else, has only corrected something
    if (ctrlKey || metaKey || (altKey && !(IS_MAC && isLetter))) return void (hasClicked = true)
    if (isLetter || key === "Enter") text = (text + (isLetter ? key : "\n")).trimStart()
    else if (key === "Backspace") text = text.replace(/.$/su, "")
    else return
    if (text && target instanceof HTMLButtonElement) target.blur() // the field takes a focus that nobody has
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  window.addEventListener("keydown", onKeyDown, options)
  window.addEventListener("pointerdown", () => (hasClicked = true), options)
  ready.then(stop, stop)
  await promise
  return text
}

/** What is typed until the prompt is on the screen is for that one. */
export const typeAhead = async (shown: Promise<PromptStateValue>): Promise<void> => {
  const text = await typedUntil(shown)
  if (text) (await shown).appendTyped(text)
}

const first = Promise.withResolvers<PromptStateValue>()
/** From the window's first moment, for the prompt that it then begins with. */
export const typeAheadFromStart = (): void => void typeAhead(first.promise)
export const beginWith = (shown: Promise<PromptStateValue>): void => first.resolve(shown)

/** There is no field to come: the keys are the page's again. */
export const endTypeAhead = (): void => end()
