import type { AssistantMessage } from "./message.ts"

/** Whether nothing follows it in its turn. */
export const isAnswer = ({ finish, error }: AssistantMessage): boolean =>
  error !== undefined || (finish !== undefined && finish !== "tool-calls")
