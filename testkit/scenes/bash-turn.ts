// npm run -s testkit -- drive testkit/scenes/bash-turn.ts [CASE]: a model that runs command lines for which the user is asked.
import { existsSync } from "node:fs"
import { join } from "node:path"
import { Effect, Fiber, Stream } from "effect"
import type { PermissionReplyBody } from "../../contract/permission.ts"
import { Permission } from "../../server/session/asking/permission.ts"
import { Session } from "../../server/session/session.ts"
import { createSession, prompt, withModel } from "../drivers/turns.ts"
import type { Answer } from "../fakes/model-server.ts"

const say = (text: string): Answer => ({ steps: [{ text }] })
const call = (name: string, input: object): Answer => ({ steps: [{ call: name, input }] })

/** One prompt, and a second one when the first has come to its end. */
const turn = (first: Answer, reply?: PermissionReplyBody) =>
  withModel(
    [first, say("Done"), say("Here again")],
    (model, directory) =>
      Effect.gen(function* () {
        const permission = yield* Permission
        const { id } = yield* createSession
        const running = yield* Effect.forkChild(prompt(id, "go"))
        if (reply) {
          let requests = yield* permission.list()
          while (!requests.length) {
            yield* Effect.sleep(5)
            requests = yield* permission.list()
          }
          yield* permission.reply({ ...reply, requestID: requests[0]!.id })
        }
        yield* Fiber.join(running)
        const messages = yield* Effect.flatMap(Session, ({ messages }) => messages({ sessionID: id }))
        const tool = messages.flatMap(({ parts }) => parts).find((part) => part.type === "tool")!
        const requests = model.requests.filter(({ body }) => !JSON.stringify(body).includes("Generate a title"))
        const results = requests.flatMap(({ body }) => body.messages.filter(({ role }: any) => role === "tool"))
        const next = yield* prompt(id, "again")
        return {
          state: tool.state,
          requests: requests.length,
          modelReads: results[0]?.content,
          ran: existsSync(join(directory, "ran")),
          next: next.parts.flatMap((part) => (part.type === "text" ? [part.text] : [])).join(" "),
        }
      }),
    { permission: { bash: "ask" } },
  )

const command = call("bash", { command: String.raw`touch ran; printf 'a\nb'` })
export const cases = {
  allowed: turn(command, { reply: "once" }),
  rejected: turn(command, { reply: "reject" }),
  corrected: turn(command, { reply: "reject", message: "Use make" }),
  /** The tool itself fails. */
  failed: turn(call("bash", { command: "ls", workdir: "nowhere" })),
  /** The model has made the name up. */
  unknown: turn(call("shell_exec", { command: "ls" })),
}

export default (name?: keyof typeof cases) =>
  Stream.fromIterable(name ? [name] : (Object.keys(cases) as Array<keyof typeof cases>)).pipe(
    Stream.mapEffect((name) => Effect.map(Effect.scoped(cases[name]), (result) => ({ case: name, ...result }))),
  )
