import { Context } from "effect"
import type { Effect } from "effect"
import type { SessionID } from "../../contract/identifier.ts"
import type { Todo } from "../../contract/todo.ts"
import { unbound } from "../runtime/node.ts"

/** Each session's todo list, which is always replaced as a whole. */
export class SessionTodo extends Context.Service<
  SessionTodo,
  {
    readonly update: (input: {
      readonly sessionID: SessionID
      readonly todos: ReadonlyArray<Todo>
    }) => Effect.Effect<void>
    readonly get: (sessionID: SessionID) => Effect.Effect<ReadonlyArray<Todo>>
  }
>()("@kestrune/SessionTodo") {}

export const sessionTodoNode = unbound(SessionTodo, "global")
