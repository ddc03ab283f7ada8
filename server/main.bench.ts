import { execFileSync, spawn } from "node:child_process"
import { once } from "node:events"
import { setTimeout } from "node:timers/promises"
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
