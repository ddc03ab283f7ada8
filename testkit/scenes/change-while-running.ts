// npm run -s drive -- testkit/scenes/change-while-running.ts [SECONDS]: the user picks another shell during a long turn.
// The turn ends normally, and the next one uses the new shell.
import { Effect } from "effect"
import { mkdtempSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout } from "node:timers/promises"
import { createClient } from "../../contract/client.ts"
import { Server } from "../../server/http/listen.ts"
import { recordStream } from "../event-stream.ts"
import { home } from "../home.ts"
import { configuration, startModelServer } from "../model-server.ts"
import type { Answer } from "../model-server.ts"

const askForShell = (pause: number): Answer => ({
  steps: [{ pause }, { call: "bash", input: { command: "readlink /proc/$$/exe", description: "Names the shell" } }],
})

export default (seconds = "20") =>
  Effect.promise(async () => {
    const pause = Number(seconds) * 1000
    const done: Answer = { steps: [{ text: "Done." }] }
    const title: Answer = { when: "Generate a title", steps: [{ text: "A title" }] }
    const model = await startModelServer([
      askForShell(0),
      { steps: [{ pause }, { text: "Done." }] },
      askForShell(0),
      done,
      title,
    ])
    const listener = await Server.listen({ port: 0, hostname: "127.0.0.1" })
    const directory = mkdtempSync(join(home, "project-"))
    writeFileSync(
      join(directory, "kestrune.json"),
      JSON.stringify({ ...configuration(model.url), permission: "allow" }),
    )
    const client = createClient({ baseUrl: listener.url.origin, directory, throwOnError: true })
    const leave = new AbortController()
    const { events } = recordStream((await client.global.event({}, { signal: leave.signal })).stream)
    const disposals = () => events.filter(({ payload }) => payload.type === "server.instance.disposed").length
    await client.global.config.update({ config: { shell: "/bin/sh" } })
    const { id: sessionID } = (await client.session.create()).data

    const turn = async () => {
      const { data } = await client.session.prompt({ sessionID, parts: [{ type: "text", text: "go" }] })
      const { data: messages } = await client.session.messages({ sessionID })
      const shells = messages.flatMap(({ parts }) =>
        parts.flatMap((part) =>
          part.type === "tool" && part.state.status === "completed" ? [part.state.output.trim()] : [],
        ),
      )
      return { finish: data.info.role === "assistant" && data.info.finish, shell: shells.at(-1) }
    }
    const first = turn()
    await model.request(2)
    const before = performance.now()
    await client.global.config.update({ config: { shell: "/bin/bash" } })
    const answeredAfter = Math.round(performance.now() - before)
    const during = { disposals: disposals(), status: (await client.session.status()).data[sessionID]?.type }
    const result = { answeredAfter, during, first: await first, second: await turn() }

    const disposed = disposals()
    await client.global.config.update({ config: { shell: "/bin/bash" } })
    await setTimeout(500)
    const repeated = { disposals: disposals() - disposed }
    leave.abort()
    await listener.stop()
    await model.close()
    return { ...result, repeated }
  })
