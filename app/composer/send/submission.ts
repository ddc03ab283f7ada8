import { batch } from "solid-js"
import {
  DEFAULT_PROMPT,
  isPromptEqual,
  type Prompt,
  type PromptContextItem,
  type PromptStateValue,
} from "../../state/prompt-state.ts"

interface Snapshot {
  readonly target: PromptStateValue
  readonly prompt: Prompt
  readonly context: ReadonlyArray<PromptContextItem>
}

/** What was submitted, and where it goes back to when it can't be sent. */
export const createPromptSubmissionState = ({ target: initial, prompt, context }: Snapshot) => {
  let target = initial
  let isCleared = false
  return {
    prompt,
    context,
    target: () => target,
    current: (value: PromptStateValue) => value === target,
    retarget(next: PromptStateValue) {
      for (const item of context) next.context.add(item)
      target = next
    },
    clear: (options: { keepSkill?: boolean } = {}) =>
      batch(() => {
        if (target !== initial) {
          if (options.keepSkill && !target.skill.current()) target.skill.set(initial.skill.current())
          initial.reset()
        }
        target.reset(options)
        isCleared = true
      }),
    /** Nothing when something else stands there by now. */
    restore: (): Snapshot | undefined =>
      isCleared && !isPromptEqual(target.current(), DEFAULT_PROMPT) ? undefined : { target, prompt, context },
  }
}
export type PromptSubmission = ReturnType<typeof createPromptSubmissionState>
