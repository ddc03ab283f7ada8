import { batch } from "solid-js"
import {
  DEFAULT_PROMPT,
  isImagePart,
  isPromptEqual,
  promptLength,
  type Prompt,
  type PromptStateValue,
} from "../../state/prompt/state.ts"
import type { Written } from "./leaving.ts"

/** What was submitted, and where it goes back to when it can't be sent. */
export const createPromptSubmissionState = (initial: PromptStateValue, written: Written) => {
  const { mode, prompt, skill } = written
  /** A line of the shell takes only its text: skill and files stay for the next prompt. */
  const isShellLine = mode === "shell"
  const context = isShellLine ? [] : written.context
  let target = initial
  let cleared: Prompt | undefined
  return {
    target: () => target,
    retarget(next: PromptStateValue) {
      for (const item of written.context) next.context.add(item)
      next.strategy.set(initial.strategy.current())
      target = next
    },
    clear: () =>
      batch(() => {
        for (const { key } of context) target.context.remove(key)
        if (target !== initial) {
          if (isShellLine && !target.skill.current()) target.skill.set(initial.skill.current())
          initial.reset()
        }
        target.reset({ keepSkill: isShellLine })
        target.mode.set("normal")
        cleared = [...DEFAULT_PROMPT, ...(isShellLine ? prompt.filter(isImagePart) : [])]
        target.set(cleared)
      }),
    /** False when something else stands there by now. */
    restore(): boolean {
      if (cleared && !isPromptEqual(target.current(), cleared)) return false
      target.set(prompt, promptLength(prompt))
      target.mode.set(mode)
      if (!target.skill.current()) target.skill.set(skill)
      for (const item of context) target.context.add(item)
      return true
    },
  }
}
