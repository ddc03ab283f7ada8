import { Schema } from "effect"
import { define } from "./event.ts"
import { SessionID } from "./identifier.ts"

export const Todo = Schema.Struct({
  content: Schema.String,
  /** "pending", "in_progress", "completed" or "cancelled". */
  status: Schema.String,
  priority: Schema.String,
}).annotate({ identifier: "Todo" })
export type Todo = typeof Todo.Type

export const TodoUpdated = define({
  type: "todo.updated",
  schema: { sessionID: SessionID, todos: Schema.Array(Todo) },
})
