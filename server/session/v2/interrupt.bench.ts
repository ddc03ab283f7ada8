// How soon a session is idle when it is interrupted in a command, the closing snapshot of its repository included.
import { existsSync } from "node:fs"
import { join } from "node:path"
import { createClient } from "../../../contract/client.ts"
import { SessionID } from "../../../contract/identifier.ts"
import { commands, median, now, startBuiltServer } from "../../../testkit/drivers/built-server.ts"
import { until } from "../../../testkit/drivers/until.ts"
import { makeRepository } from "../../../testkit/fixtures/repository.ts"

const marks = Array.from({ length: 9 }, (_, round) => `began-${round}`)
const server = await startBuiltServer(commands(marks.map((mark) => `touch ${mark}; sleep 600`)))
const { directory, remove } = makeRepository()
const { session } = createClient({ baseUrl: server.url, directory, throwOnError: true }).v2
const sessionID = SessionID.descending()
await session.create({ id: sessionID, location: { directory } })

const times: number[] = []
for (const mark of marks) {
  await session.prompt({ sessionID, text: "go" })
  await until(() => existsSync(join(directory, mark)))
  const start = now()
  await session.interrupt({ sessionID })
  times.push(now() - start)
}
console.log(`idle after ${median(times).toFixed(0)} ms, the slowest ${Math.max(...times).toFixed(0)} (goal: under 500)`)
await server.stop()
remove()
