// What is typed while the field that it is for isn't there yet.
import { isImagePart, promptLength, type PromptStateValue } from "./prompt-state.ts"

/** Ends the wait before: what is typed now is for the newest page. */
let end = () => {}

/** Holds the keys back from the page until then. Who uses the mouse, Tab or a shortcut meanwhile has gone on elsewhere. */
export const typedUntil = async (ready: Promise<unknown>): Promise<string> => {
  end()
  const { promise, resolve } = Promise.withResolvers<void>()
  end = resolve
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  let text = ""
  const onKeyDown = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey, isComposing } = event
    if (isComposing || /^(Control|Meta|Alt)$/.test(key)) return
    if (ctrlKey || metaKey || altKey || key === "Tab") return resolve()
    if (/^.$/u.test(key)) text += key
    else if (key === "Backspace") text = text.replace(/.$/su, "")
    else if (key === "Enter") text &&= `${text}\n`
    else return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  window.addEventListener("keydown", onKeyDown, options)
  window.addEventListener("pointerdown", () => resolve(), options)
  await Promise.race([ready.catch(() => {}), promise])
  listening.abort()
  return text
}

/** Behind what stands there. */
export const addTyped = (prompt: PromptStateValue, content: string): void => {
  if (!content) return
  const parts = prompt.current()
  const start = promptLength(parts)
  const end = start + content.length
  const written = parts.filter((part) => !isImagePart(part))
  prompt.set([...written, { type: "text", content, start, end }, ...parts.filter(isImagePart)], end)
}
