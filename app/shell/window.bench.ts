import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { openApp } from "../../testkit/app.ts"
import { until } from "../../testkit/start-app.ts"

const log = (what: string, value: number, unit = "ms") => console.log(`${what}: ${Math.round(value)} ${unit}`)

const home = mkdtempSync(join(tmpdir(), "corvane-bench-"))
await (await openApp({ home })).close()
const started = performance.now()
const app = await openApp({ home })
await app.see("my-project")
log("start to the usable home page", performance.now() - started)
const loaded = `performance.getEntriesByType("resource").reduce((sum, { decodedBodySize }) => sum + decodedBodySize, 0)`
log("loaded until then", (await app.run(loaded)) / 1024, "KiB")

await app.click("Новая сессия")
await app.run(`{
  globalThis.longest = 0
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) longest = Math.max(longest, duration)
  }).observe({ type: "longtask" })
}`)
const asked = performance.now()
await app.write("count to 8000")
await app.click("Отправить")
await until(async () => (await app.text()).includes("7999 8000"), 90)
log("an answer of 8000 pieces", performance.now() - asked)
log("longest task while it grew (0: none over 50 ms)", await app.run("longest"))
log("the page's memory", (await app.run("performance.memory.usedJSHeapSize")) / 2 ** 20, "MB")

const again = performance.now()
await app.run("{ globalThis.isOld = true; setTimeout(() => location.reload()) }")
await until(async () => !(await app.run("globalThis.isOld")))
await app.see("7999 8000", 60)
log("reload to the same conversation", performance.now() - again)
await app.close()
rmSync(home, { recursive: true, force: true })
