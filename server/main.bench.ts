import { execFileSync, spawn } from "node:child_process"
import { once } from "node:events"
import { setTimeout } from "node:timers/promises"
import { median, now, startBuiltServer } from "../testkit/drivers/built-server.ts"
import { home } from "../testkit/setup/home.ts"

const start = async () => {
  const before = performance.now()
  const child = spawn(process.execPath, ["dist/server.js"], { stdio: ["ignore", "pipe", "inherit"] })
  const [output] = await once(child.stdout, "data")
  const address = /http:\S+/.exec(String(output))![0]
  const answer = await fetch(`${address}/global/health`)
  if (!answer.ok) throw new Error(`The server answers ${answer.status}`)
  return { child, time: performance.now() - before }
}

console.log(`home: ${home}`)
for (const what of ["new home", "again", "again"]) {
  const { child, time } = await start()
  console.log(`start to first healthy answer, ${what}: ${Math.round(time)} ms`)
  if (what === "again") {
    await setTimeout(3000)
    const kilobytes = Number(execFileSync("ps", ["-o", "rss=", "-p", `${child.pid}`], { encoding: "utf8" }))
    console.log(`memory of the idle server: ${Math.round(kilobytes / 1024)} MB`)
  }
  child.kill("SIGTERM")
  await once(child, "exit")
}

const firstRequests: number[] = []
const bareStarts: number[] = []
for (let round = 0; round < 5; round++) {
  const server = await startBuiltServer([{ steps: [{ text: "Hello." }] }])
  await server.prompt()
  firstRequests.push(server.requests()[0]!.receivedAt - server.startedAt)
  await server.stop()
  const before = now()
  execFileSync(process.execPath, ["-e", "0"])
  bareStarts.push(now() - before)
}
console.log(
  `start to the model's first request: ${median(firstRequests).toFixed(0)} ms, a bare Node ${median(bareStarts).toFixed(0)} ms`,
)
