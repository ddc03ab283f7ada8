// npm run -s drive -- testkit/scenes/changed-meanwhile.ts: while the user is asked whether the model may change a file,
// somebody else saves it. The user says yes.
import { Effect, Fiber, Stream } from "effect"
import { readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { Permission } from "../../server/session/permission.ts"
import { Session } from "../../server/session/session.ts"
import { createSession, prompt, withModel } from "../turns.ts"

const scene = (before: string | undefined, tool: string, input: object) =>
  withModel(
    [{ steps: [{ call: tool, input: { filePath: "notes.txt", ...input } }] }, { steps: [{ text: "Done" }] }],
    (_model, directory) =>
      Effect.gen(function* () {
        const file = join(directory, "notes.txt")
        if (before !== undefined) writeFileSync(file, before)
        const { list, reply } = yield* Permission
        const { id } = yield* createSession
        const running = yield* Effect.forkChild(prompt(id, "go"))
        while (!(yield* list()).length) yield* Effect.sleep(5)
        writeFileSync(file, "written by somebody else")
        yield* reply({ requestID: (yield* list())[0]!.id, reply: "once" })
        yield* Fiber.join(running)
        const messages = yield* Effect.flatMap(Session, ({ messages }) => messages({ sessionID: id }))
        const states = messages.flatMap(({ parts }) =>
          parts.flatMap((part) => (part.type === "tool" ? [part.state] : [])),
        )
        return {
          ...{ tool, existed: before !== undefined },
          error: states.flatMap((state) => (state.status === "error" ? [state.error] : []))[0],
          file: readFileSync(file, "utf8"),
        }
      }),
    { permission: { edit: "ask" } },
  )

export default () =>
  Stream.fromIterable([
    scene("one\n", "edit", { oldString: "one", newString: "two" }),
    scene("one\n", "write", { content: "two" }),
    scene(undefined, "write", { content: "two" }),
  ]).pipe(Stream.mapEffect(Effect.scoped))
