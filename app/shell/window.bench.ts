import { openApp } from "../../testkit/drivers/app.ts"
import { editor, write } from "../../testkit/drivers/screens/composer.ts"
import { homeButton, homeTitle, newSession, sessionRow } from "../../testkit/drivers/screens/home.ts"
import { conversation, histories, text } from "../../testkit/fixtures/history.ts"
import { storeBeside } from "../../testkit/fixtures/store-beside.ts"
import { home } from "../../testkit/setup/home.ts"

const log = (what: string, value: number, unit = "ms") => console.log(`${what}: ${Math.round(value)} ${unit}`)
const names = (count: number, name: string) => Array.from({ length: count }, (_, index) => `${name} ${index}`)
const long = names(6, "Long")
const short = names(50, "Short")

const first = await openApp(home)
const client = await first.client()
for (const title of [...long, ...short]) {
  const { data } = await client.session.create({ directory: first.project, title })
  const talk = conversation(data.id)
  histories.long(talk, long.includes(title) ? 9_999 : 200)
  talk.user(text(`The end of ${title}.`))
  storeBeside(home, talk.messages)
}
await first.quit()

const started = performance.now()
const { page, app, quit } = await openApp(home)
await homeTitle(page).waitFor()
log("start to the usable home page", performance.now() - started)

// Once more, and seen from within: by the time we hear of the home page, the session page loads behind it.
await page.addInitScript(() =>
  new MutationObserver((_, observer) => {
    if (!document.querySelector("main h1")) return
    performance.mark("home")
    observer.disconnect()
  }).observe(document, { childList: true, subtree: true }),
)
await page.reload()
await homeTitle(page).waitFor()
const loaded = await page.evaluate(async () => {
  await document.fonts.ready
  const shown = performance.getEntriesByName("home")[0]!.startTime
  return (performance.getEntriesByType("resource") as PerformanceResourceTiming[])
    .filter(({ name, startTime }) => startTime < shown || name.endsWith(".woff2"))
    .reduce((sum, { decodedBodySize }) => sum + decodedBodySize, 0)
})
log("loaded until then", loaded / 1024, "KiB")

/** From the click on a conversation to the frame after the one that has its text. */
const visit = async (title: string): Promise<number> => {
  const time = await sessionRow(page, title).evaluate(async (row: HTMLElement, end) => {
    const frame = () => new Promise(requestAnimationFrame)
    const start = performance.now()
    row.click()
    while (!document.body.textContent.includes(end)) await frame()
    await frame()
    return performance.now() - start
  }, `The end of ${title}.`)
  await homeButton(page).click()
  return time
}
const visitAll = async (titles: readonly string[]): Promise<number> => {
  const times: number[] = []
  for (const title of titles) times.push(await visit(title))
  return times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]!
}
log("10,000 messages, from the click to their text, while their folder loads", await visit(long[0]!))
log("the same afterwards, the middle of 5", await visitAll(long.slice(1)))
const before = await app.heap()
log("200 messages, the middle of 50", await visitAll(short))
log("the page's memory before these 50", before / 2 ** 20, "MB")
log("and after them", (await app.heap()) / 2 ** 20, "MB")

await newSession(page)
await write(page, "count to 8000")
await page.evaluate(`{
  globalThis.longest = 0
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) longest = Math.max(longest, duration)
  }).observe({ type: "longtask" })
}`)
const asked = performance.now()
await editor(page).press("Enter")
// by CSS: a search for a text or a role would itself be the longest task
await page.locator("[data-component=text-part]").waitFor()
const longest = () => page.evaluate<number>("[longest, (longest = 0)][0]")
log("longest task while the session's page was built for the first time", await longest())
await page.locator("[data-slot=text-part-footer]").waitFor({ timeout: 90_000 })
log("an answer of 8000 pieces", performance.now() - asked)
log("longest task while it grew (0: none over 50 ms)", await longest())

const again = performance.now()
await page.reload()
await page.getByText("7999 8000").waitFor({ timeout: 60_000 })
log("reload to the same conversation", performance.now() - again)
await quit()
