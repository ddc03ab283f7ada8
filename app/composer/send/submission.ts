import { batch } from "solid-js"
import {
  DEFAULT_PROMPT,
  isImagePart,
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
  let cleared: Prompt | undefined
  return {
    prompt,
    context,
    target: () => target,
    current: (value: PromptStateValue) => value === target,
    retarget(next: PromptStateValue) {
      for (const item of context) next.context.add(item)
      next.strategy.set(initial.strategy.current())
      target = next
    },
    /** A line of the shell takes only its text: skill and files stay for the next prompt. */
    clear: ({ isShellLine }: { isShellLine: boolean }) =>
      batch(() => {
        if (target !== initial) {
          if (isShellLine && !target.skill.current()) target.skill.set(initial.skill.current())
          initial.reset()
        }
        target.reset({ keepSkill: isShellLine })
        target.mode.set("normal")
        cleared = [...DEFAULT_PROMPT, ...(isShellLine ? prompt.filter(isImagePart) : [])]
        target.set(cleared)
      }),
    /** Nothing when something else stands there by now. */
    restore: (): Snapshot | undefined =>
      cleared && !isPromptEqual(target.current(), cleared) ? undefined : { target, prompt, context },
  }
}
export type PromptSubmission = ReturnType<typeof createPromptSubmissionState>
