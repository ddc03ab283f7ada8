import { Array, Context, Effect, Layer } from "effect"
import type { SessionID } from "../../contract/identifier.ts"
import { TodoUpdated } from "../../contract/todo.ts"
import type { Todo } from "../../contract/todo.ts"
import { Database, databaseNode } from "../runtime/store/database.ts"
import { EventV2Bridge, eventBridgeNode } from "../runtime/store/event-bridge.ts"
import { makeGlobalNode } from "../runtime/node.ts"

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

const layer = Layer.effect(
  SessionTodo,
  Effect.gen(function* () {
    const { db, transaction } = yield* Database
    const events = yield* EventV2Bridge
    return SessionTodo.of({
      update: Effect.fn("Todo.update")(function* (input) {
        const { sessionID, todos } = input
        const now = Date.now()
        const rows = todos.map(({ content, status, priority }, position) => ({
          session_id: sessionID,
          content,
          status,
          priority,
          position,
          time_created: now,
          time_updated: now,
        }))
        const stored = yield* transaction(
          Effect.gen(function* () {
            // a late call of a session that has been deleted meanwhile
            if (!(yield* db`select id from session where id = ${sessionID}`).length) return false
            yield* db`delete from todo where session_id = ${sessionID}`
            if (Array.isArrayNonEmpty(rows)) yield* db`insert into todo ${db.insert(rows)}`
            return true
          }),
        )
        if (stored) yield* events.publish(TodoUpdated, input)
      }),
      get: Effect.fn("Todo.get")(
        (sessionID) =>
          db<Todo>`select content, status, priority from todo where session_id = ${sessionID} order by position`,
        Effect.orDie,
      ),
    })
  }),
)

export const sessionTodoNode = makeGlobalNode({
  service: SessionTodo,
  implementation: layer,
  dependencies: [databaseNode, eventBridgeNode],
})
