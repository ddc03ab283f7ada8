// Whose a message of the user's role is: the server writes some in his name, to go on after a summary for example.
import type { Part, UserMessage, WithParts } from "./message.ts"

/** How a remark on lines of a file begins. It goes with a prompt as a text of its own. */
export const commentOpening = "The user made the following comment regarding "

/** A command line that the user has run himself. */
export const isOwnCommand = (parts: ReadonlyArray<Part>): boolean =>
  parts.some((part) => part.type === "text" && part.metadata?.ownCommand === true)

/** A strategy that was sent without a word. The server's own words to go on with one carry its mark, too. */
export const isWordlessStrategy = (part: Part): boolean =>
  part.type === "text" && !part.text && part.metadata?.corvaneStrategy !== undefined

/** Its agent was chosen for this prompt alone, as "/audit" does: it says nothing of the mode in which the user works. */
export const hasWorkflowAgent = (parts: ReadonlyArray<Part>): boolean =>
  parts.some((part) => part.type === "text" && part.metadata?.corvaneWorkflowAgent === true)

/** What the user's line reads where his words aren't the message's: a command as he typed it, or a strategy's name. */
export const lineOf = (parts: ReadonlyArray<Part>): string => {
  const lines = parts.map((part) => (part.type === "text" || part.type === "subtask") && part.metadata?.corvaneLine)
  return lines.find((line) => typeof line === "string") ?? ""
}

/** A remark of the user's on lines of a file. */
export const isRemark = (part: Part): boolean =>
  part.type === "text" && (part.metadata?.kestruneComment !== undefined || part.text.startsWith(commentOpening))

/** What the user has written, or had done. One without parts counts, too: they may not be here yet. */
export const isPrompt = (message: WithParts): message is WithParts<UserMessage> => {
  const { info, parts } = message
  if (info.role !== "user") return false
  const isHis = (part: Part) => {
    if (part.type !== "text") return !(part.type === "compaction" && part.auto)
    return !part.synthetic || isRemark(part) || isWordlessStrategy(part)
  }
  return !parts.length || isOwnCommand(parts) || parts.some(isHis)
}
