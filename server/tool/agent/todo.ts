// The tool "todowrite": the agent's plan for the work at hand.
import { Effect, Schema } from "effect"
import { Todo } from "../../../contract/todo.ts"
import { todowrite_default } from "../../llm/prompts/reminders.ts"
import { SessionTodo } from "../../session/todo.ts"
import { define } from "../tool.ts"
import type { ToolContext } from "../tool.ts"

const Item = Schema.Struct({
  content: Todo.fields.content.annotate({ description: "Brief description of the step" }),
  status: Schema.Literals(["pending", "in_progress", "completed", "cancelled"]),
  priority: Todo.fields.priority
    .annotate({ description: "high, medium or low" })
    .pipe(Schema.withDecodingDefaultKey(Effect.succeed("medium"))),
})
export const TodoParameters = Schema.Struct({
  todos: Schema.Array(Item).annotate({ description: "The updated todo list" }),
})

/** What the model reads. */
export const todosText = (todos: ReadonlyArray<Todo>) =>
  todos.map(({ status, content }) => `[${status}] ${content}`).join("\n") || "The list is empty"

export const todoWriteTool = define(
  "todowrite",
  Effect.gen(function* () {
    const { update } = yield* SessionTodo

    return {
      description: todowrite_default,
      parameters: TodoParameters,
      execute: Effect.fnUntraced(function* ({ todos }: typeof TodoParameters.Type, context: ToolContext) {
        yield* context.ask({ permission: "todowrite", patterns: ["*"], always: ["*"], metadata: {} })
        yield* update({ sessionID: context.sessionID, todos })
        const open = todos.filter(({ status }) => status !== "completed" && status !== "cancelled")
        return { title: `${open.length} todos`, metadata: { todos }, output: todosText(todos) }
      }),
    }
  }),
)
