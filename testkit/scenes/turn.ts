// npm run -s testkit -- drive testkit/scenes/turn.ts [CASE]: whole turns of the agent, with a scripted model. One line a case.
// "killed" only by name, twice with one --home: the first process waits in a tool call to be killed with -9.
import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout } from "node:timers/promises"
import { Effect, Fiber, Stream } from "effect"
import type { SessionID } from "../../contract/identifier.ts"
import type { Part, WithParts } from "../../contract/message.ts"
import { Permission } from "../../server/session/asking/permission.ts"
import { SessionPrompt } from "../../server/session/loop/prompt.ts"
import { Session } from "../../server/session/session.ts"
import { SessionStatus } from "../../server/session/status.ts"
import { recordEvents } from "../drivers/events.ts"
import { createSession, prompt, readScript, withModel, withTestTools } from "../drivers/turns.ts"
import type { Answer, ModelServer, Script } from "../fakes/model-server.ts"

const say = (text: string): Answer => ({ steps: [{ text }] })
const call = (name: string, input: object): Answer => ({ steps: [{ text: "One moment." }, { call: name, input }] })

const partsOf = (sessionID: SessionID) =>
  Effect.map(
    Effect.flatMap(Session, ({ messages }) => messages({ sessionID })),
    (messages) => messages.flatMap(({ parts }) => parts),
  )
const isOpen = (part: Part) =>
  part.type === "tool"
    ? part.state.status === "pending" || part.state.status === "running"
    : (part.type === "text" || part.type === "reasoning") && part.time !== undefined && part.time.end === undefined
const words = ({ info, parts }: WithParts) => ({
  ...(info.role === "assistant" && { finish: info.finish, error: info.error?.name }),
  text: parts.flatMap((part) => (part.type === "text" ? [part.text] : [])).join(" "),
})
/** Without the requests for titles. */
const turns = ({ requests }: ModelServer) =>
  requests.filter(({ body }) => !JSON.stringify(body).includes("Generate a title")).length

/** Cancels a turn once `until` has come, and looks at what is left of it. */
const cancelled = (
  script: Script,
  until: (sessionID: SessionID) => Effect.Effect<unknown, unknown, any>,
  config = {},
) =>
  withModel(
    [...script, say("Here again")],
    (model) =>
      Effect.gen(function* () {
        const { id } = yield* createSession
        const waiting = yield* Effect.forkChild(prompt(id, "go"))
        yield* until(id)
        const before = Date.now()
        yield* Effect.flatMap(SessionPrompt, ({ cancel }) => cancel(id))
        const idleAfter = Date.now() - before
        const status = yield* Effect.flatMap(SessionStatus, ({ get }) => get(id))
        const openParts = (yield* partsOf(id)).filter(isOpen).length
        const requests = turns(model)
        yield* Effect.sleep(500)
        const open = "still open"
        const ends = model.requests.map(({ ended }) => Promise.race([ended, setTimeout(10, open)]))
        const connections = (yield* Effect.promise(() => Promise.all(ends))).filter((end) => end === open).length
        return {
          ...{ status: status.type, idleWithinHalfASecond: idleAfter < 500, openParts },
          ...{ newRequests: turns(model) - requests, openConnections: connections },
          answer: words(yield* Fiber.join(waiting)),
          next: words(yield* prompt(id, "again")),
        }
      }),
    config,
  )

const cases = {
  /** Two tools, then the answer: what the events say, in order and without repetition. */
  turn: withModel(readScript("two-tools"), (model, directory) =>
    Effect.gen(function* () {
      const { events } = yield* recordEvents
      const { id } = yield* createSession
      const from = events.length
      const answer = words(yield* prompt(id, "Try your tools"))
      const kinds = events.slice(from).map(({ type, data }) => {
        if (type === "session.status") return `${data.status.type}`
        if (type === "session.updated" && data.info.title === "Two tools at work") return "title"
        return type
      })
      return {
        events: kinds.filter((kind, index) => kind !== kinds[index - 1]).join(" "),
        idle: kinds.filter((kind) => kind === "session.idle").length,
        requests: turns(model),
        file: readFileSync(join(directory, "hello.txt"), "utf8"),
        answer,
      }
    }),
  ),

  /** A second prompt that arrives about when the first run ends. */
  joining: withModel(
    Array.from({ length: 1000 }, () => say("Yes")),
    () =>
      Effect.gen(function* () {
        let unanswered = 0
        for (let round = 0; round < 200; round++) {
          const { id } = yield* createSession
          const first = yield* Effect.forkChild(prompt(id, "one"))
          yield* Effect.sleep(round / 5)
          const second = yield* prompt(id, "two")
          yield* Fiber.join(first)
          const asked = (yield* Effect.flatMap(Session, ({ messages }) => messages({ sessionID: id }))).findLast(
            ({ info }) => info.role === "user",
          )!
          if (second.info.role !== "assistant" || second.info.parentID !== asked.info.id) unanswered++
        }
        return { prompts: 200, unanswered }
      }),
  ),

  /** The page's clock is ten minutes ahead. */
  ahead: withModel([say("Once"), say("Twice")], (model) =>
    Effect.gen(function* () {
      const { id } = yield* createSession
      const hex = ((BigInt(Date.now() + 600_000) * 4096n) & 0xffffffffffffn).toString(16).padStart(12, "0")
      const answer = words(yield* prompt(id, "go", { messageID: `msg_${hex}00000000000000` }))
      return { requests: turns(model), answer }
    }),
  ),

  cancelInTool: cancelled([call("sleep", { milliseconds: 60_000 })], (id) =>
    Effect.gen(function* () {
      while (!(yield* partsOf(id)).some((part) => part.type === "tool" && part.state.status === "running"))
        yield* Effect.sleep(5)
    }),
  ),
  cancelInQuestion: cancelled(
    [call("write", { path: "never.txt", content: "x" })],
    () =>
      Effect.gen(function* () {
        while ((yield* Effect.flatMap(Permission, ({ list }) => list())).length === 0) yield* Effect.sleep(5)
      }),
    { permission: { edit: "ask" } },
  ),
  cancelInRetry: cancelled([{ status: 429, headers: { "retry-after": "60" }, body: {} }], (id) =>
    Effect.gen(function* () {
      while ((yield* Effect.flatMap(SessionStatus, ({ get }) => get(id))).type !== "retry") yield* Effect.sleep(5)
    }),
  ),

  /** The user says no: nothing is written, and the model isn't asked again. */
  refused: withModel(
    [call("write", { path: "never.txt", content: "x" }), say("Too much")],
    (model, directory) =>
      Effect.gen(function* () {
        const { list, reply } = yield* Permission
        const { id } = yield* createSession
        const waiting = yield* Effect.forkChild(prompt(id, "go"))
        while ((yield* list()).length === 0) yield* Effect.sleep(5)
        const [request] = yield* list()
        yield* reply({ requestID: request!.id, reply: "reject" })
        const answer = words(yield* Fiber.join(waiting))
        return { answer, requests: turns(model), written: existsSync(join(directory, "never.txt")) }
      }),
    { permission: { edit: "ask" } },
  ),

  /** The connection breaks in the middle of a call, and again when the tool has run. */
  broken: withModel(
    [
      { steps: [{ call: "write", input: { path: "once.txt", content: "once" } }, { stop: "reset" }] },
      call("write", { path: "once.txt", content: "once" }),
      { steps: [{ text: "I have writ" }, { stop: "reset" }] },
      say("Written"),
    ],
    (model, directory) =>
      Effect.gen(function* () {
        const { id } = yield* createSession
        const answer = words(yield* prompt(id, "go"))
        return { file: readFileSync(join(directory, "once.txt"), "utf8"), requests: turns(model), answer }
      }),
  ),
}

const killed = withModel([call("sleep", { milliseconds: 600_000 })], () =>
  Effect.gen(function* () {
    const [before] = yield* Effect.flatMap(Session, ({ listGlobal }) => listGlobal())
    if (!before) return words(yield* prompt((yield* createSession).id, "go"))
    return yield* withModel([say("Here again")], () =>
      Effect.gen(function* () {
        const next = words(yield* prompt(before.id, "again"))
        const tools = (yield* partsOf(before.id)).flatMap((part) => (part.type === "tool" ? [part.state] : []))
        return { next, tools: tools.map((state) => ("error" in state ? state.error : state.status)) }
      }),
    )
  }),
)

export default (name?: string) => {
  const all: Readonly<Record<string, Effect.Effect<object, unknown, any>>> = { ...cases, killed }
  return Stream.fromIterable(name ? [name] : Object.keys(cases)).pipe(
    Stream.mapEffect((name) =>
      Effect.map(Effect.scoped(withTestTools(all[name]!)), (result) => ({ case: name, ...result })),
    ),
  )
}
