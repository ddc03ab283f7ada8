import { startBuiltGallery } from "../../../testkit/commands/gallery-server.ts"

// from a key pressed in the filter of a list of 2,000 rows to the frame that shows its result
const gallery = await startBuiltGallery()
const page = await gallery.browser.newPage()
await page.goto(`${gallery.url}?section=lists`)
await page.locator("[data-test=long-list] input").click()
await page.evaluate(() => {
  const measured = { times: [] as number[], tasks: [] as number[] }
  Object.assign(window, { measured })
  window.addEventListener(
    "keydown",
    (event) => requestAnimationFrame(() => setTimeout(() => measured.times.push(performance.now() - event.timeStamp))),
    true,
  )
  new PerformanceObserver((list) => {
    for (const task of list.getEntries()) measured.tasks.push(task.duration)
  }).observe({ type: "longtask" })
})
for (let round = 0; round < 3; round++) {
  await page.keyboard.type("row-19", { delay: 120 })
  for (let press = 0; press < 6; press++) await page.keyboard.press("Backspace", { delay: 120 })
}
await page.waitForTimeout(300)
const { times, tasks } = await page.evaluate(
  () => (window as unknown as { measured: { times: number[]; tasks: number[] } }).measured,
)
const sorted = times.toSorted((a, b) => a - b)
const middle = sorted[Math.floor(sorted.length / 2)]!
console.log(
  `filter over 2,000 rows, key to frame: ${middle.toFixed(0)} ms in the middle, ${sorted.at(-1)!.toFixed(0)} ms at most`,
)
console.log(
  `tasks over 50 ms: ${tasks.length}${tasks.length ? `, the longest ${Math.max(...tasks).toFixed(0)} ms` : ""}`,
)
await gallery.close()
