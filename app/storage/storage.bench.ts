import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { setTimeout } from "node:timers/promises"
import { launchBrowser, servePage } from "../../testkit/drivers/serve-page.ts"
import { fakeShell } from "../../testkit/fakes/bridge.ts"

const median = (times: number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]!.toFixed(1)

const folder = mkdtempSync(join(tmpdir(), "storage-bench-"))
const { url, close } = await servePage("storage", join(folder, "page"))
const browser = await launchBrowser()
const page = await browser.newPage()
const shell = fakeShell(folder)
await shell.connect(page)

const { bridge } = shell.window()
await bridge.storeSet("default.dat", "settings.v3", '{"general":{"font":15}}')
const loads: number[] = []
for (let run = 0; run < 10; run++) {
  await page.goto(url)
  loads.push(
    await page.evaluate(`new Promise((resolve) => {
      const look = () =>
        globalThis.probe?.stores.settings[0].general.font === 15 ? resolve(performance.now()) : setTimeout(look)
      look()
    })`),
  )
}
console.log(`page load to the first stored value in place: ${median(loads)} ms`)

await page.evaluate(`probe.set("organization", "projects", Object.fromEntries(
  Array.from({ length: 10_000 }, (_, index) => ["project" + index, { folders: [], entries: { id: "x".repeat(50) } }])))`)
const written = async (text: string) => {
  while (!shell.calls.some(({ args }) => String(args[2]).endsWith(`"typed":"${text}"}`))) await setTimeout(50)
  await setTimeout(400) // quiet again
}
// how long the page's thread is busy: with the keystroke, with the write that follows once the page has drawn it, and
// for comparison with the shell's call alone
const times: { typing: number; writing: number; calling: number }[] = []
for (let run = 0; run < 10; run++) {
  const [typing, writing]: [number, number] = await page.evaluate(`(async () => {
    const start = performance.now()
    probe.set("organization", "typed", "${run}")
    const between = performance.now()
    await new Promise((resolve) => setTimeout(resolve))
    return [between - start, performance.now() - between]
  })()`)
  await written(String(run))
  const calling: number = await page.evaluate(`(async () => {
    const text = JSON.stringify(probe.stores.organization[0])
    const start = performance.now()
    api.storeSet("bench", "copy", text, text)
    return performance.now() - start
  })()`)
  await setTimeout(400)
  times.push({ typing, writing, calling })
}
const of = (name: keyof (typeof times)[0]) => median(times.map((time) => time[name]))
console.log(`one keystroke into a store of 1 MB: ${of("typing")} ms, and ${of("writing")} ms for its write afterwards`)
console.log(`  of that the call of the shell with text and base: ${of("calling")} ms`)

await browser.close()
await close()
rmSync(folder, { recursive: true })
