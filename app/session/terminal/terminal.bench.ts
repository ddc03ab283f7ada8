// What a flood of output costs the page.
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { openApp } from "../../../testkit/drivers/app.ts"
import { openSession, sessionTitle, storeSession } from "../../../testkit/drivers/screens/session.ts"
import { enter, terminalScreen, toggleTerminal } from "../../../testkit/drivers/screens/terminal.ts"

const home = realpathSync(mkdtempSync(join(tmpdir(), "b-")))
const log = join(home, "flood.log")
writeFileSync(
  log,
  `${"2026-01-01 12:00:00 \x1b[32mINFO\x1b[0m a request took 12 ms".padEnd(99, ".")}\n`.repeat(500_000),
)
const app = await openApp(home)
const { page } = app
await openSession(page, (await storeSession({ ...app, home }, { title: "Flood" })).id)
await sessionTitle(page, "Flood").waitFor()
await toggleTerminal(page)
await terminalScreen(page).filter({ hasText: /\S/ }).waitFor()

await page.evaluate(`
  globalThis.longest = 0
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) longest = Math.max(longest, duration)
  }).observe({ type: "longtask" })`)
const start = performance.now()
await enter(page, `cat ${log}; echo done-$((6 * 7))`)
await terminalScreen(page).filter({ hasText: "done-42" }).waitFor({ timeout: 300_000 })
console.log(`50 MB of output: ${((performance.now() - start) / 1000).toFixed(1)} s`)
const longest = await page.evaluate<number>("longest")
console.log(`the longest task: ${longest ? `${longest.toFixed(0)} ms` : "under 50 ms"}`)
await app.quit()
rmSync(home, { recursive: true, force: true, maxRetries: 10 })
