import { Schema } from "effect"
import { SessionID } from "./message.ts"

export const Todo = Schema.Struct({
  content: Schema.String,
  /** "pending", "in_progress", "completed" or "cancelled". */
  status: Schema.String,
  priority: Schema.String,
}).annotate({ identifier: "Todo" })
export type Todo = typeof Todo.Type

export const todoEvents = {
  "todo.updated": { sessionID: SessionID, todos: Schema.Array(Todo) },
}
