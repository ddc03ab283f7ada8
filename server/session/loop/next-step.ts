// What a run does next, read from the conversation alone.
import type { AssistantMessage, CompactionPart, UserMessage, WithParts } from "../../../contract/message.ts"
import { compactionOf, isAssistant, latest } from "../history.ts"

export type NextStep = { readonly user: WithParts<UserMessage> } & (
  | { readonly type: "done"; readonly answer: WithParts<AssistantMessage> }
  | { readonly type: "compaction"; readonly part: CompactionPart }
  /** `rounds`: how often the model was asked for this message so far. */
  | { readonly type: "answer"; readonly rounds: number }
)

/** Whether nothing follows it in its turn. */
export const isAnswer = ({ finish, error }: AssistantMessage): boolean =>
  error !== undefined || (finish !== undefined && finish !== "tool-calls")

/**
 * `user` is the newest message of the user; without one there is no step. A compaction that failed, or that a later
 * prompt has overtaken, is never offered again.
 */
export const nextStep = (history: ReadonlyArray<WithParts>): NextStep | undefined => {
  const { user } = latest(history)
  if (!user) return undefined
  const answers = history.filter(isAssistant).filter(({ info }) => info.parentID === user.info.id)
  const answer = answers.findLast(({ info }) => isAnswer(info))
  if (answer) return { type: "done", user, answer }
  const part = compactionOf(user)
  if (part) return { type: "compaction", user, part }
  return { type: "answer", user, rounds: answers.length }
}
