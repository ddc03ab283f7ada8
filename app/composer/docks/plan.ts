// The todo list that the agent keeps for the turn in progress.
import type { Message, Part } from "../../../contract/message.ts"
import { isRecord } from "../../../contract/record.ts"

const statuses = ["pending", "in_progress", "completed", "cancelled"] as const

export interface Todo {
  readonly content: string
  readonly status: (typeof statuses)[number]
  readonly priority: string
}
export interface Plan {
  /** The user's message. */
  readonly turn: string
  readonly todos: ReadonlyArray<Todo>
}

/** The user's last message, and its answers from the last one backwards. */
export const latestTurn = (messages: ReadonlyArray<Message>) => {
  const at = messages.findLastIndex(({ role }) => role === "user")
  const request = messages[at]
  const later = request ? messages.slice(at + 1).toReversed() : []
  return {
    request,
    answers: later.filter((message) => message.role === "assistant" && message.parentID === request?.id),
  }
}

const todoOf = (item: unknown): Todo[] => {
  if (!isRecord(item) || typeof item.content !== "string") return []
  const status = statuses.find((status) => status === item.status)
  const priority = typeof item.priority === "string" ? item.priority : "medium"
  return status ? [{ content: item.content, status, priority }] : []
}

const writtenTodos = (parts: ReadonlyArray<Part>): unknown => {
  for (const part of parts.toReversed())
    if (part.type === "tool" && part.tool === "todowrite" && part.state.status === "completed")
      return part.state.metadata?.todos ?? part.state.input.todos
  return undefined
}

export const planForLatestTurn = (
  messages: ReadonlyArray<Message>,
  parts: (messageID: string) => ReadonlyArray<Part>,
): Plan | undefined => {
  const { request, answers } = latestTurn(messages)
  for (const { id } of answers) {
    const todos = writtenTodos(parts(id))
    if (Array.isArray(todos)) return { turn: request!.id, todos: todos.flatMap(todoOf) }
  }
  return undefined
}

/** The one that the folded plan names. */
export const activeTodo = (todos: ReadonlyArray<Todo>): Todo | undefined =>
  todos.find(({ status }) => status === "in_progress") ??
  todos.find(({ status }) => status === "pending") ??
  todos.findLast(({ status }) => status === "completed") ??
  todos[0]
