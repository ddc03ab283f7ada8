import { expect, test } from "vitest"
import { MessageID, SessionID } from "../../contract/identifier.ts"
import { noTokens } from "../../contract/message.ts"
import type { AssistantMessage, Part, WithParts } from "../../contract/message.ts"
import { filterCompacted, latest } from "./history.ts"

const sessionID = SessionID.descending()
const id = (name: string) => MessageID.ascending(`msg_${name}`)
let time = 0
const model = { providerID: "p", modelID: "m" }
const user = (name: string, part?: object): WithParts => ({
  info: { id: id(name), sessionID, role: "user", time: { created: ++time }, agent: "build", model },
  parts: part ? [{ id: `prt_${name}`, sessionID, messageID: id(name), ...part } as Part] : [],
})
const answer = (name: string, parent: string, fields: Partial<AssistantMessage> = {}): WithParts => ({
  info: {
    ...{ id: id(name), sessionID, role: "assistant", parentID: id(parent), mode: "build", agent: "build", ...model },
    ...{
      path: { cwd: "/", root: "/" },
      cost: 0,
      tokens: noTokens,
      time: { created: ++time },
      finish: "stop",
      ...fields,
    },
  },
  parts: [],
})
const compaction = (name: string, tail?: string) =>
  user(name, { type: "compaction", auto: true, ...(tail && { tail_start_id: id(tail) }) })
const names = (messages: ReadonlyArray<WithParts>) => messages.map(({ info }) => info.id.slice(4)).join(" ")

const turns = () => [user("a"), answer("a1", "a"), user("b"), answer("b1", "b")]
const failed = { summary: true, error: { name: "UnknownError", data: { message: "" } } } as const
test.for<[string, () => WithParts[], string]>([
  ["no compaction", turns, "a a1 b b1"],
  ["one without a tail", () => [...turns(), compaction("c"), answer("s", "c", { summary: true }), user("d")], "c s d"],
  ["one that failed", () => [...turns(), compaction("c"), answer("s", "c", failed), user("d")], "a a1 b b1 c s d"],
  [
    "one that keeps a tail: request and summary come first",
    () => [...turns(), compaction("c", "b"), answer("s", "c", { summary: true }), user("d")],
    "c s b b1 d",
  ],
  ["one that is still to be summarised", () => [...turns(), compaction("c", "b")], "a a1 b b1 c"],
  ["a summary of something else", () => [...turns(), answer("s", "b", { summary: true })], "a a1 b b1 s"],
])("what the model sees after %s", ([, messages, expected]) => {
  expect(names(filterCompacted(messages().toReversed()))).toBe(expected)
})

test("the latest messages are found by time, whatever their ids say, with the tasks that follow the last answer", () => {
  const subtask = { type: "subtask", agent: "general", description: "", prompt: "go" }
  const messages = [user("z"), answer("y", "z"), user("x", subtask), answer("w", "x", { finish: undefined })]
  const found = latest([messages[3]!, ...messages.slice(0, 3)])
  expect([found.user, found.assistant, found.finished].map((message) => message?.info.id)).toEqual(
    ["x", "w", "y"].map(id),
  )
  expect(found.tasks).toMatchObject([subtask])
})
