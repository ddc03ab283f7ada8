import { spawn } from "node:child_process"
import { randomBytes } from "node:crypto"
import { once } from "node:events"
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout } from "node:timers/promises"
import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import { streamText } from "ai"
import { Effect } from "effect"
import sharp from "sharp"
import { commands, median, now, startBuiltServer, timesBetween } from "../../testkit/drivers/built-server.ts"
import type { Script } from "../../testkit/fakes/model-server.ts"
import { home } from "../../testkit/setup/home.ts"

const { configuration } = await import("../../testkit/fakes/model-server.ts")
const { createSession, prompt, withModel, withTestTools } = await import("../../testkit/drivers/turns.ts")
const { GlobalBus } = await import("../runtime/store/bus.ts")

const firstDelta = () =>
  new Promise<number>((resolve) => {
    const listener: Parameters<typeof GlobalBus.on>[1] = ({ payload }) => {
      if (payload.type !== "message.part.delta") return
      GlobalBus.off("event", listener)
      resolve(now())
    }
    GlobalBus.on("event", listener)
  })

const show = (name: string, times: ReadonlyArray<number>) => {
  const [first] = times
  const sorted = times.slice(1).toSorted((a, b) => a - b)
  const [middle, slowest] = [sorted[sorted.length >> 1]!, sorted.at(-1)!].map((time) => `${time.toFixed(1)} ms`)
  console.log(`${name}: ${middle}, the slowest ${slowest}, the very first ${first!.toFixed(1)} ms`)
}

const rounds = 30
const answers = Array.from({ length: rounds }, () => ({ steps: [{ text: "Here is your answer." }] }))
const latency = withModel(answers, (model) =>
  Effect.gen(function* () {
    const { id } = yield* createSession
    const there: number[] = []
    const back: number[] = []
    for (let round = 0; round < rounds; round++) {
      const asked = model.requests.length
      const delta = firstDelta()
      const start = now()
      yield* prompt(id, "go")
      const isTurn = ({ body }: { readonly body: unknown }) => !JSON.stringify(body).includes("Generate a title")
      const { receivedAt, spokeAt } = model.requests.slice(asked).find(isTurn)!
      there.push(receivedAt - start)
      back.push((yield* Effect.promise(() => delta)) - spokeAt!)
    }
    show("a prompt to its request at the model", there)
    show("first word of the model to first delta on the bus", back)
  }),
)

const seconds = 12
const warmUp = 3
/** The share of a core that this process needs while the answer arrives, once it has warmed up. */
const share = async (name: string, begun: Promise<unknown>, answer: PromiseLike<unknown>) => {
  await begun
  await setTimeout(warmUp * 1000)
  const before = process.cpuUsage()
  const start = performance.now()
  await answer
  const { user, system } = process.cpuUsage(before)
  const time = performance.now() - start
  const rate = Math.round((100 * (seconds - warmUp) * 1000) / time)
  console.log(`${name}, at ${rate} words a second: ${((user + system) / time / 10).toFixed(1)} % of a core`)
}

/** The model speaks from a process of its own, or its work would count as ours. */
const load = Effect.gen(function* () {
  const pieces = Array.from({ length: 100 * seconds }, (_, index) => `word${index} `)
  const answer = { steps: [{ text: pieces }], every: 10 }
  const script: Script = [answer, answer, { when: "Generate a title", steps: [{ text: "Words" }] }]
  const file = join(home, "script.json")
  writeFileSync(file, JSON.stringify(script))
  const server = spawn(process.execPath, ["testkit/fakes/model-server.ts", file], {
    stdio: ["ignore", "pipe", "inherit"],
  })
  yield* Effect.addFinalizer(() => Effect.sync(() => server.kill()))
  const [output] = yield* Effect.promise(() => once(server.stdout, "data"))
  server.stdout.resume()
  const baseURL = String(output).trim()

  const model = createOpenAICompatible({ name: "local", baseURL })("scripted")
  yield* Effect.promise(() =>
    share("the model library alone", Promise.resolve(), streamText({ model, prompt: "go" }).consumeStream()),
  )
  yield* withModel(
    [],
    () =>
      Effect.gen(function* () {
        const { id } = yield* createSession
        const context = yield* Effect.context<never>()
        const delta = firstDelta()
        const answer = Effect.runPromise(Effect.provide(prompt(id, "go"), context) as Effect.Effect<unknown>)
        yield* Effect.promise(() => share("the whole server", delta, answer))
      }),
    configuration(baseURL),
  )
})

const longSession = async () => {
  const fiveKilobytes = 'seq -f "%g: one line of what a program prints while it works, long as usual" 75'
  const server = await startBuiltServer(commands(Array.from({ length: 300 }, () => fiveKilobytes)))
  await server.prompt()
  const times = await timesBetween(server)
  const [early, late] = [times.slice(5, 15), times.slice(-10)].map((some) => median(some).toFixed(0))
  console.log(
    `own time of turn 10: ${early} ms, of turn 300: ${late} ms; memory then ${server.memory().toFixed(0)} MiB`,
  )
  await server.stop()
}

const pictures = async () => {
  const raw = { width: 1100, height: 1100, channels: 3 } as const
  const noise = await sharp(randomBytes(raw.width * raw.height * raw.channels), { raw })
    .png()
    .toBuffer()
  const picture = { type: "file", mime: "image/png", url: `data:image/png;base64,${noise.toString("base64")}` } as const
  const server = await startBuiltServer([{ steps: [{ text: "Noise." }] }])
  // in a process of its own: this one is busy with the pictures too
  const ask = `let longest = 0
    process.on("SIGTERM", () => process.stdout.write(longest.toFixed(0), () => process.exit()))
    for (await fetch("${server.url}/global/health"); ; await new Promise((done) => setTimeout(done, 10))) {
      const start = performance.now()
      await (await fetch("${server.url}/global/health")).text()
      longest = Math.max(longest, performance.now() - start)
    }`
  const asker = spawn(process.execPath, ["--input-type=module", "-e", ask], { stdio: ["ignore", "pipe", "inherit"] })
  await setTimeout(1000)
  await server.prompt([picture, picture, picture, picture])
  asker.kill()
  console.log(`longest wait for health beside 20 MB of pictures: ${String(await once(asker.stdout, "data"))} ms`)
  await server.stop()
}

await longSession()
await pictures()
await Effect.runPromise(Effect.scoped(withTestTools(Effect.andThen(latency, load))))
