import { join } from "node:path"
import { prepareDrafts } from "../../../testkit/checks/drafts.ts"
import { fakeShell } from "../../../testkit/fakes/bridge.ts"
import { draftTab, leaveOpen, writtenPrompt } from "../../../testkit/fixtures/prompts.ts"

const median = (times: number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]!.toFixed(1)

const { folder, directory, createDesk, close } = await prepareDrafts()
const shell = fakeShell(join(folder, "bench"))
const ids = Array.from({ length: 50 }, (_, index) => `draft${index}`)
const prompts = ids.map((id) => [id, writtenPrompt({ text: `The text of ${id}. `.repeat(50) })])
await leaveOpen(
  shell,
  "window",
  ids.map((id) => draftTab(id, directory)),
  Object.fromEntries(prompts),
)
const open = await createDesk()
const page = await open({ shell })
await page.waitForFunction(`[...document.querySelectorAll("textarea")].filter(({ value }) => value).length === 50`)
const times: number[] = await page.evaluate(`(async () => {
  const times = []
  for (const index of Array.from({ length: 49 }, (_, index) => index + 1)) {
    const start = performance.now()
    document.querySelectorAll("li button")[index].click()
    while (!document.querySelector("output")?.textContent.startsWith("The text of draft" + index + "."))
      await new Promise((resolve) => setTimeout(resolve))
    times.push(performance.now() - start)
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
  return times
})()`)
console.log(
  `50 tabs: from the press on a tab to its text ${median(times)} ms, at most ${Math.max(...times).toFixed()} ms`,
)
await close()
