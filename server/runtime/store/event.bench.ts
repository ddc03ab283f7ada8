import { spawn } from "node:child_process"
import { text } from "node:stream/consumers"
import "../../../testkit/setup/home.ts"
import { AppRuntime } from "../../app.ts"

const count = 5000
if (process.argv[2] === "append") {
  const { default: append } = await import("../../../testkit/scenes/append.ts")
  await AppRuntime.runPromise(append("1"))
  const from = Date.now()
  await AppRuntime.runPromise(append(`${count}`))
  console.log(JSON.stringify({ from, to: Date.now() }))
  await AppRuntime.dispose()
} else {
  for (const processes of [1, 2]) {
    const times = await Promise.all(
      Array.from({ length: processes }, async () => {
        const child = spawn(process.execPath, [import.meta.filename, "append"], {
          stdio: ["ignore", "pipe", "inherit"],
        })
        return JSON.parse(await text(child.stdout)) as { from: number; to: number }
      }),
    )
    const time = Math.max(...times.map(({ to }) => to)) - Math.min(...times.map(({ from }) => from))
    console.log(
      `durable appends from ${processes} process(es): ${Math.round((count * processes * 1000) / time)} a second`,
    )
  }
}
