import { openApp } from "../../testkit/drivers/app.ts"
import { homeSessions } from "../../testkit/drivers/screens/home.ts"
import { makeProject, openProjects } from "../../testkit/drivers/screens/projects.ts"
import { drag, sidebar } from "../../testkit/drivers/screens/sidebar.ts"
import { home } from "../../testkit/setup/home.ts"

const first = await openApp(home)
const directories = Array.from({ length: 40 }, (_, at) => makeProject(home, `project-${at}`))
const filling = await first.client()
for (const directory of directories)
  await Promise.all(
    Array.from({ length: 125 }, (_, at) => filling.session.create({ directory, title: `Session ${at}` })),
  )
await openProjects(first.page, directories)
await first.quit()

const started = Date.now()
const { page, client, quit } = await openApp(home)
const row = "[data-component=home-session-row]"
// a locator looks only every half second after a while, and queues behind what the page does next
const drawn = page.evaluate(async (row) => {
  while (!document.querySelector(row)) await new Promise(requestAnimationFrame)
  await new Promise((painted) => setTimeout(painted))
  return Date.now()
}, row)
await homeSessions(page).locator(row).first().waitFor()
console.log(`5,000 sessions in 40 projects, start to the list: ${Date.now() - started} ms`)
console.log(`the same by the page's own clock, to the frame that has the list: ${(await drawn) - started} ms`)
await page.evaluate(`{
  globalThis.longest = 0
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) longest = Math.max(longest, duration)
  }).observe({ type: "longtask" })
}`)
await page.waitForTimeout(3000)

const measure = async (what: string, action: () => Promise<unknown>) => {
  await page.evaluate("longest = 0")
  await action()
  await page.waitForTimeout(500)
  console.log(`${what}, longest task (0: none over 50 ms): ${Math.round(await page.evaluate<number>("longest"))} ms`)
}
await measure("a turn", async () => {
  const { session } = await client()
  const directory = directories[0]!
  const { data } = await session.list({ directory })
  await session.prompt({ sessionID: data[0]!.id, directory, parts: [{ type: "text", text: "count to 500" }] })
})
await measure("keys in the search", () => page.getByRole("combobox").pressSequentially("sion 12", { delay: 100 }))
await page.keyboard.press("Escape")
const rows = sidebar(page).locator("[data-dialog-id]")
await measure("a drag in the sidebar", () =>
  drag(rows.nth(1), page.locator("#corvane-sidebar-projects [data-slot=entry]").nth(3)),
)
console.log(`rows drawn in the sidebar: ${await rows.count()}`)
await quit()
