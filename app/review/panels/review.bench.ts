import { openApp } from "../../../testkit/drivers/app.ts"
import { changesToggle, openSession, storeSession } from "../../../testkit/drivers/screens/session.ts"
import { chooseChanges, reviewedFile } from "../../../testkit/drivers/screens/side-panel.ts"
import { codeLine } from "../../../testkit/fixtures/long-diff.ts"
import { writeFiles } from "../../../testkit/fixtures/repository.ts"
import { home } from "../../../testkit/setup/home.ts"

const files = (end: string) =>
  Object.fromEntries(
    Array.from({ length: 2000 }, (_, at) => [
      `src/part${at % 40}/file${at}.ts`,
      `${Array.from({ length: 60 }, (_, line) => codeLine(line)).join("\n")}\n${end}\n`,
    ]),
  )
const app = await openApp(home, { files: files("// before") })
const { page } = app
writeFiles(app.project, files("// after"))
await page.setViewportSize({ width: 1600, height: 900 })
await openSession(page, (await storeSession(app, { title: "Review" })).id)

const sinceAnswer = () =>
  page.evaluate<number>(`(async () => {
    while (!document.querySelector("diffs-container")?.shadowRoot.querySelector("[data-line]"))
      await new Promise(requestAnimationFrame)
    const answer = performance.getEntriesByType("resource").findLast(({ name }) => name.includes("/vcs/diff"))
    return Math.round(performance.now() - answer.responseEnd)
  })()`)

await page.evaluate("performance.setResourceTimingBufferSize(10_000)")
await changesToggle(page).click()
await chooseChanges(page, "Изменения без коммита")
console.log(`2,000 files, from the server's answer to the first diff: ${await sinceAnswer()} ms`)

await reviewedFile(page).click()
await page.evaluate(`{
  globalThis.longest = 0
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) longest = Math.max(longest, duration)
  }).observe({ type: "longtask" })
}`)
for (let presses = 0; presses < 60; presses++) await page.keyboard.press("ArrowRight", { delay: 30 })
console.log(
  `longest task while the key for the next file is held (0: none over 50 ms): ${await page.evaluate<number>("longest")} ms`,
)

await page.setViewportSize({ width: 700, height: 900 })
await page.reload()
await page.evaluate("performance.setResourceTimingBufferSize(10_000)")
await page.getByRole("tab", { name: /Изменения/ }).click()
console.log(`the same in a narrow window: ${await sinceAnswer()} ms`)
await app.quit()
