import { openApp } from "../../../testkit/drivers/app.ts"
import { send, stopButton } from "../../../testkit/drivers/screens/composer.ts"
import { homeButton, sessionRow } from "../../../testkit/drivers/screens/home.ts"
import { openSession, rows, storeSession, timeline } from "../../../testkit/drivers/screens/session.ts"
import { until } from "../../../testkit/drivers/until.ts"
import { histories, text } from "../../../testkit/fixtures/history.ts"
import { home } from "../../../testkit/setup/home.ts"

const log = (what: string, value: number, unit = "ms") => console.log(`${what}: ${Math.round(value)} ${unit}`)
const app = await openApp(home, { config: { compaction: { auto: false } } })
const { page } = app
const store = (title: string) =>
  storeSession(app, { title }, (talk) => {
    histories.long(talk, 9_999)
    talk.user(text(`The end of ${title}.`))
  })
const { id, messages } = await store("First")
await store("Second")

await openSession(page, id)
await page.getByText("The end of First.").waitFor()
await homeButton(page).click()
const opening = await sessionRow(page, "Second").evaluate(async (row: HTMLElement) => {
  const frame = () => new Promise(requestAnimationFrame)
  const start = performance.now()
  row.click()
  while (!document.body.textContent.includes("The end of Second.")) await frame()
  await frame()
  return performance.now() - start
})
log("10,000 messages, from the click to their text", opening)

await openSession(page, id, `#message-${messages[7000]!.info.id}`)
await until(async () => Number(await page.getByRole("slider").getAttribute("max")) >= 1499, 120)
await send(page, "count to 100000")
await page.getByText("99 100").waitFor()
const tasks = await page.evaluateHandle(() => {
  const tasks: number[] = []
  const observer = new PerformanceObserver((list) => tasks.push(...list.getEntries().map(({ duration }) => duration)))
  observer.observe({ type: "longtask" })
  return tasks
})
const longest = () => tasks.evaluate((tasks) => Math.max(0, ...tasks.splice(0)))
await page.waitForTimeout(8000)
log("3,000 loaded, 500 pieces a second: longest task (0: none over 50 ms)", await longest())

await timeline(page).hover()
const counts: number[] = []
for (let notch = 0; notch < 300; notch++) {
  await page.mouse.wheel(0, -600)
  if (notch % 10 === 9) counts.push(await rows(page).count())
}
log("the same while wheeling through them", await longest())
log("rows in the page, at most, in the first half of the way", Math.max(...counts.slice(0, 15)), "rows")
log("and in the second", Math.max(...counts.slice(15)), "rows")
await stopButton(page).click()
await app.quit()
