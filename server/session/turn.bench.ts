import { home } from "../../testkit/home.ts"
import { spawn } from "node:child_process"
import { once } from "node:events"
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import type { Script } from "../../testkit/model-server.ts"

const { configuration, createSession, prompt, withModel, withTestTools } = await import("../../testkit/turns.ts")
const { GlobalBus } = await import("../runtime/bus.ts")

const firstDelta = () =>
  new Promise<number>((resolve) => {
    const listener: Parameters<typeof GlobalBus.on>[1] = ({ payload }) => {
      if (payload.type !== "message.part.delta") return
      GlobalBus.off("event", listener)
      resolve(performance.timeOrigin + performance.now())
    }
    GlobalBus.on("event", listener)
  })

const rounds = 30
const latency = withModel(
  Array.from({ length: rounds }, () => ({ steps: [{ text: "Here is your answer." }] })),
  (model) =>
    Effect.gen(function* () {
      const { id } = yield* createSession
      const times: number[] = []
      for (let round = 0; round < rounds; round++) {
        const asked = model.requests.length
        const delta = firstDelta()
        yield* prompt(id, "go")
        const { spokeAt } = model.requests
          .slice(asked)
          .find(({ body }) => !JSON.stringify(body).includes("Generate a title"))!
        times.push((yield* Effect.promise(() => delta)) - spokeAt!)
      }
      const sorted = times.slice(1).toSorted((a, b) => a - b)
      const [first] = times
      const show = (time: number) => `${time.toFixed(1)} ms`
      console.log(
        `first word of the model to first delta on the bus: ${show(sorted[rounds >> 1]!)}, the slowest ${show(sorted.at(-1)!)}, the very first ${show(first!)}`,
      )
    }),
)

const seconds = 12
const warmUp = 3
/** The model speaks from a process of its own, or its work would count as ours. */
const load = Effect.gen(function* () {
  const pieces = Array.from({ length: 100 * seconds }, (_, index) => `word${index} `)
  const script: Script = [
    { steps: [{ text: pieces }], every: 10 },
    { when: "Generate a title", steps: [{ text: "Words" }] },
  ]
  const file = join(home, "script.json")
  writeFileSync(file, JSON.stringify(script))
  const server = spawn(process.execPath, ["testkit/model-server.ts", file], { stdio: ["ignore", "pipe", "inherit"] })
  yield* Effect.addFinalizer(() => Effect.sync(() => server.kill()))
  const [url] = yield* Effect.promise(() => once(server.stdout, "data"))
  server.stdout.resume()
  yield* withModel(
    [],
    () =>
      Effect.gen(function* () {
        const { id } = yield* createSession
        const delta = firstDelta()
        const answer = Effect.runPromise(
          Effect.provide(prompt(id, "go"), yield* Effect.context<never>()) as Effect.Effect<unknown>,
        )
        yield* Effect.promise(() => delta)
        yield* Effect.sleep(warmUp * 1000)
        const before = process.cpuUsage()
        const start = performance.now()
        yield* Effect.promise(() => answer)
        const { user, system } = process.cpuUsage(before)
        const share = (user + system) / 1000 / (performance.now() - start)
        console.log(
          `at ${Math.round((100 * (seconds - warmUp) * 1000) / (performance.now() - start))} words a second: ${(share * 100).toFixed(1)} % of a core`,
        )
      }),
    configuration(String(url).trim()),
  )
})

await Effect.runPromise(Effect.scoped(withTestTools(Effect.andThen(latency, load))))
