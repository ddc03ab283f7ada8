import "../../testkit/setup/home.ts"
import { Effect } from "effect"
import { inInstance } from "../../testkit/drivers/instance.ts"
import { conversation, histories } from "../../testkit/fixtures/history.ts"
import { store } from "../../testkit/fixtures/store-history.ts"

const { AppRuntime } = await import("../app.ts")
const { Session } = await import("./session.ts")

const measure = Effect.fnUntraced(function* (name: string, task: Effect.Effect<ReadonlyArray<unknown>>) {
  const times: number[] = []
  let count = 0
  for (let round = 0; round < 10; round++) {
    const before = performance.now()
    count = (yield* task).length
    times.push(performance.now() - before)
  }
  const [first] = times
  const middle = times.toSorted((a, b) => a - b)[5]!
  console.log(`  ${name}: ${count} in ${middle.toFixed(1)} ms, the first time ${first!.toFixed(1)} ms`)
})

await AppRuntime.runPromise(
  Effect.gen(function* () {
    const sessions = yield* Session
    for (const size of [10_000, 100_000]) {
      console.log(`${size} messages of three parts`)
      const { id: sessionID } = yield* sessions.create()
      const talk = conversation(sessionID)
      histories.long(talk, size - 9)
      yield* store(talk.messages)
      yield* measure("newest messages", Effect.orDie(sessions.messages({ sessionID, limit: 100 })))
      if (size === 10_000) yield* measure("what the model sees, never compacted", sessions.history(sessionID))
      const before = talk.messages.length
      histories.compacted(talk)
      yield* store(talk.messages.slice(before))
      yield* measure("what the model sees, compacted", sessions.history(sessionID))
    }
  }).pipe(inInstance()),
)
await AppRuntime.dispose()
