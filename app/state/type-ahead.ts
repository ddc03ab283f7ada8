import { makeEventListener } from "@solid-primitives/event-listener"
import { promptContent, type PromptStateValue } from "./prompt-state.ts"

/** What is typed before a new prompt's page is there is for that prompt, not for the page before. */
export const createTypeAhead = () => {
  let awaited: PromptStateValue | undefined
  makeEventListener(
    window,
    "keydown",
    (event) => {
      const { key, ctrlKey, metaKey, altKey, isComposing } = event
      if (!awaited || ctrlKey || metaKey || altKey || isComposing) return
      event.preventDefault()
      event.stopImmediatePropagation()
      if (!/^.$/u.test(key)) return
      const content = promptContent(awaited.current()) + key
      awaited.set([{ type: "text", content, start: 0, end: content.length }], content.length)
    },
    { capture: true },
  )
  return async (prompt: PromptStateValue, shown: Promise<unknown>): Promise<void> => {
    awaited = prompt
    await shown.catch(() => {})
    if (awaited === prompt) awaited = undefined
  }
}
