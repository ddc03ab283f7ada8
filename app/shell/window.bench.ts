import { home } from "../../testkit/setup/home.ts"
import { createClient } from "../../contract/client.ts"
import type { BridgeCalls } from "../../contract/bridge.ts"
import { openApp } from "../../testkit/drivers/app.ts"
import { conversation, histories, storeBeside, text } from "../../testkit/fixtures/history.ts"
import { until } from "../../testkit/drivers/until.ts"

const log = (what: string, value: number, unit = "ms") => console.log(`${what}: ${Math.round(value)} ${unit}`)
const names = (count: number, name: string) => Array.from({ length: count }, (_, index) => `${name} ${index}`)
const [long, short] = [names(6, "Long"), names(50, "Short")]

const first = await openApp({ home })
const access: ReturnType<BridgeCalls["awaitInitialization"]> = await first.run("api.awaitInitialization()")
const headers = { authorization: `Basic ${btoa(`${access.username}:${access.password}`)}` }
// only browsers know the window's own name for this computer
const baseUrl = `http://127.0.0.1:${new URL(access.url).port}`
const client = createClient({ baseUrl, headers, throwOnError: true })
for (const title of [...long, ...short]) {
  const { data } = await client.session.create({ directory: first.project, title })
  const talk = conversation(data.id)
  histories.long(talk, long.includes(title) ? 9_999 : 200)
  talk.user(text(`The end of ${title}.`))
  await storeBeside(talk.messages)
}
await first.close()

const started = performance.now()
const app = await openApp({ home })
await app.see("my-project")
log("start to the usable home page", performance.now() - started)
const loaded = `performance.getEntriesByType("resource").reduce((sum, { decodedBodySize }) => sum + decodedBodySize, 0)`
log("loaded until then", (await app.run(loaded)) / 1024, "KiB")

/** From the click on a conversation to the frame after the one that has its text. */
const visit = async (title: string): Promise<number> => {
  await app.see(title)
  const time: number = await app.run(`{
    const frame = () => new Promise(requestAnimationFrame)
    const button = [...document.querySelectorAll("[data-slot=session]")].find(({ innerText }) => innerText === "${title}")
    const start = performance.now()
    button.click()
    while (!document.querySelector("[data-slot=talk]")?.textContent.includes("The end of ${title}.")) await frame()
    await frame()
    return performance.now() - start
  }`)
  await app.click("Папки проектов")
  return time
}
const visitAll = async (titles: readonly string[]): Promise<number> => {
  const times: number[] = []
  for (const title of titles) times.push(await visit(title))
  return times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]!
}
log("10,000 messages, from the click to their text, while their folder loads", await visit(long[0]!))
log("the same afterwards, the middle of 5", await visitAll(long.slice(1)))
const before = await app.app.heap()
log("200 messages, the middle of 50", await visitAll(short))
log("the page's memory before these 50", before / 2 ** 20, "MB")
log("and after them", (await app.app.heap()) / 2 ** 20, "MB")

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

const again = performance.now()
await app.run("{ globalThis.isOld = true; setTimeout(() => location.reload()) }")
await until(async () => !(await app.run("globalThis.isOld")))
await app.see("7999 8000", 60)
log("reload to the same conversation", performance.now() - again)
await app.close()
