// Conversations as sessions hold them: made as records, stored in one go.
import { Effect } from "effect"
import { MessageID, PartID } from "../contract/identifier.ts"
import type { SessionID } from "../contract/identifier.ts"
import { noTokens } from "../contract/message.ts"
import type { AssistantMessage, Part, ToolPart, UserMessage, WithParts } from "../contract/message.ts"
import type { SessionRevert } from "../contract/session.ts"
import { Database, databaseNode } from "../server/runtime/database.ts"
import { compile } from "../server/runtime/node.ts"

type Content<P> = P extends Part ? Omit<P, "id" | "sessionID" | "messageID"> : never

/** Messages of one session, a second apart. */
export const conversation = (sessionID: SessionID, start = Date.UTC(2026, 0, 1)) => {
  const messages: WithParts[] = []
  const add = <M extends UserMessage | AssistantMessage>(info: M, parts: ReadonlyArray<Content<Part>>) => {
    const own = { sessionID, messageID: info.id }
    messages.push({ info, parts: parts.map((part): Part => ({ ...part, ...own, id: PartID.ascending() })) })
    return info
  }
  const common = () => ({ id: MessageID.ascending(), sessionID, time: { created: start + messages.length * 1000 } })
  const user = (...parts: Content<Part>[]) =>
    add<UserMessage>(
      { ...common(), role: "user", agent: "build", model: { providerID: "test", modelID: "model" } },
      parts,
    )
  const answer = (to: UserMessage, fields: Partial<AssistantMessage>, ...parts: Content<Part>[]) => {
    const { time, ...ids } = common()
    return add<AssistantMessage>(
      {
        ...{ ...ids, role: "assistant", parentID: to.id, mode: "build", agent: "build" },
        ...{ path: { cwd: "/work", root: "/work" }, cost: 0, tokens: noTokens, finish: "stop" },
        ...{ providerID: "test", modelID: "model", time: { ...time, completed: time.created + 900 } },
        ...fields,
      },
      parts,
    )
  }
  return { messages, user, answer }
}

export const text = (text: string) => ({ type: "text", text }) as const
export const tool = (name: string, state: Partial<ToolPart["state"]> = {}) => {
  const time = { start: 0, end: 1 }
  const done = { status: "completed", input: {}, output: `${name} has worked`, title: name, metadata: {}, time }
  return {
    type: "tool",
    callID: `call_${PartID.ascending()}`,
    tool: name,
    state: { ...done, ...state },
  } as Content<ToolPart>
}

type Conversation = ReturnType<typeof conversation>
/** A question, an answer that calls a tool, and the answer in words. */
const turn = ({ user, answer }: Conversation, question: string) => {
  const asked = user(text(question))
  answer(asked, { finish: "tool-calls" }, tool("read"))
  answer(asked, {}, text(`An answer to: ${question}`))
  return asked
}

export const histories = {
  plain: (talk: Conversation) => void ["one", "two", "three"].forEach((question) => turn(talk, question)),
  /** Summarised up to the second question, which is kept. */
  compacted: (talk: Conversation) => {
    turn(talk, "one")
    const { id } = turn(talk, "two")
    const request = talk.user({ type: "compaction", auto: true, tail_start_id: id })
    talk.answer(request, { summary: true }, text("What was said before"))
    turn(talk, "three")
  },
  /** The process died while a tool was at work. */
  aborted: (talk: Conversation) => {
    turn(talk, "one")
    const asked = talk.user(text("two"))
    const fields = { finish: undefined, time: { created: talk.messages.at(-1)!.info.time.created + 1000 } }
    talk.answer(asked, fields, tool("bash", { status: "running", time: { start: 1 } } as ToolPart["state"]))
  },
  /** Answers where a revert begins that is still to be committed. */
  reverted: (talk: Conversation): SessionRevert => {
    turn(talk, "one")
    return { messageID: turn(talk, "two").id }
  },
  /** So many messages of three parts each. */
  long: (talk: Conversation, count: number) => {
    while (talk.messages.length < count) {
      const words = "some words ".repeat(20)
      const asked = talk.user(text(words), text(words), text(words))
      talk.answer(asked, {}, { type: "step-start" }, tool("read"), text(words))
    }
  },
}

/** Writes the messages past the event log, which would take minutes for the long ones. */
export const store = Effect.fnUntraced(function* (messages: ReadonlyArray<WithParts>) {
  const { db, transaction } = yield* Database
  const rows = messages.map(({ info: { id, sessionID, ...info }, parts }) => ({
    ...{ id, session_id: sessionID, time: info.time.created, data: info },
    parts: parts.map(({ id, sessionID, messageID, ...data }) => ({ id, data })),
  }))
  for (let start = 0; start < rows.length; start += 5000) {
    const json = JSON.stringify(rows.slice(start, start + 5000))
    yield* transaction(
      Effect.andThen(
        db`insert into message (id, session_id, time_created, time_updated, data)
          select value ->> 'id', value ->> 'session_id', value ->> 'time', value ->> 'time', value -> 'data'
          from json_each(${json})`,
        db`insert into part (id, message_id, session_id, time_created, time_updated, data)
          select part.value ->> 'id', message.value ->> 'id', message.value ->> 'session_id',
            message.value ->> 'time', message.value ->> 'time', part.value -> 'data'
          from json_each(${json}) message, json_each(message.value, '$.parts') part`,
      ),
    )
  }
})

/** Into the database of this home, also while another process serves it. */
export const storeBeside = (messages: ReadonlyArray<WithParts>) =>
  Effect.runPromise(Effect.provide(store(messages), compile(databaseNode)))
