import { expect, test } from "vitest"
import { readRecording, replayWithCuts } from "../../testkit/checks/replay.ts"
import { FakeServer } from "../../testkit/fakes/fake-server.ts"

const names = ["words", "tools", "rejected", "stopped"]

test.each(names)(
  "the recording %s: a broken connection and late answers leave nothing wrong or missing",
  async (name) => {
    const recording = readRecording(name)
    for (let seed = 1; seed <= 40; seed++) expect(await replayWithCuts(recording, seed), `seed ${seed}`).toBeUndefined()
  },
)

test.each(names)("the fake server remembers the recording %s as the real one did", (name) => {
  const { session, events, messages } = readRecording(name)
  const { memory } = new FakeServer()
  for (const event of events) memory.apply(event)
  expect(memory.page({ sessionID: session.id }).messages).toEqual(messages)
  expect(memory.sessions.get(session.id)).toEqual(session)
})
