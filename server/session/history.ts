// Which messages of a conversation count.
import { byCreation } from "../../contract/message.ts"
import type { AssistantMessage, CompactionPart, SubtaskPart, UserMessage, WithParts } from "../../contract/message.ts"

export const isUser = (message: WithParts): message is WithParts<UserMessage> => message.info.role === "user"
export const isAssistant = (message: WithParts): message is WithParts<AssistantMessage> =>
  message.info.role === "assistant"

const compactionOf = (message: WithParts | undefined) =>
  message?.info.role === "user" ? message.parts.find((part) => part.type === "compaction") : undefined

/**
 * Collects what the model still sees from messages that come newest first: it begins with the last compaction that was
 * summarised, followed by the messages that this compaction kept. `add` answers true when no older one is needed.
 */
export const compactionCut = () => {
  const seen: WithParts[] = []
  const summarised = new Set<string>()
  let tail: string | undefined
  return {
    add: (message: WithParts): boolean => {
      const { info } = message
      seen.push(message)
      if (tail !== undefined) return info.id === tail
      if (info.role === "assistant") {
        if (info.summary && info.finish && !info.error) summarised.add(info.parentID)
        return false
      }
      const compaction = summarised.has(info.id) ? compactionOf(message) : undefined
      if (!compaction) return false
      tail = compaction.tail_start_id
      return tail === undefined || tail === info.id
    },
    /** Oldest first. */
    result: () => withTailBehindSummary(seen.toReversed()),
  }
}

export const filterCompacted = (newestFirst: ReadonlyArray<WithParts>): WithParts[] => {
  const cut = compactionCut()
  newestFirst.some(cut.add)
  return cut.result()
}

const withTailBehindSummary = (messages: WithParts[]) => {
  const request = messages.findLastIndex((message) => compactionOf(message)?.tail_start_id)
  const compaction = messages[request]
  if (!compaction) return messages
  const summary = messages.findIndex(
    ({ info }, index) =>
      index > request && info.role === "assistant" && info.summary && info.parentID === compaction.info.id,
  )
  const tail = messages.findIndex(({ info }) => info.id === compactionOf(compaction)?.tail_start_id)
  if (tail < 0 || tail >= request || summary < 0) return messages
  return [...messages.slice(request, summary + 1), ...messages.slice(tail, request), ...messages.slice(summary + 1)]
}

export interface Latest {
  readonly user?: WithParts<UserMessage>
  readonly assistant?: WithParts<AssistantMessage>
  /** The newest answer that the model has ended. */
  readonly finished?: WithParts<AssistantMessage>
  /** What was asked for after it and stands before the next answer. */
  readonly tasks: ReadonlyArray<CompactionPart | SubtaskPart>
}

export const latest = (messages: ReadonlyArray<WithParts>): Latest => {
  const newest = <M extends WithParts>(found: M | undefined, message: M) =>
    found && byCreation(found.info, message.info) > 0 ? found : message
  let user: WithParts<UserMessage> | undefined
  let assistant: WithParts<AssistantMessage> | undefined
  let finished: WithParts<AssistantMessage> | undefined
  for (const message of messages) {
    if (isUser(message)) user = newest(user, message)
    if (isAssistant(message)) assistant = newest(assistant, message)
    if (isAssistant(message) && message.info.finish) finished = newest(finished, message)
  }
  const tasks = messages
    .filter(({ info }) => !finished || byCreation(info, finished.info) > 0)
    .flatMap(({ parts }) => parts)
    .filter((part) => part.type === "compaction" || part.type === "subtask")
  return { user, assistant, finished, tasks }
}
