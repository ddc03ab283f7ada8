// What the editor costs with a long log in it, beside a bare editable element with the same text.
import { mkdtempSync, realpathSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { openApp } from "../../../testkit/drivers/app.ts"
import { editor } from "../../../testkit/drivers/screens/composer.ts"
import { newSession } from "../../../testkit/drivers/screens/home.ts"

const home = realpathSync(mkdtempSync(join(tmpdir(), "b-")))
const { page, quit } = await openApp(home)
await newSession(page)
await editor(page).click()

const log = Array.from({ length: 3000 }, (_, line) => `2026-01-01 12:00:00 INFO request ${line} took 12 ms`).join("\n")
const figures = await editor(page).evaluate(async (field: HTMLElement, log) => {
  const timed = async (action: () => unknown) => {
    await new Promise(requestAnimationFrame)
    const start = performance.now()
    action()
    void field.scrollHeight // with the layout that it causes
    return performance.now() - start
  }
  const key = async () => {
    const times: number[] = []
    for (let count = 0; count < 21; count++)
      times.push(await timed(() => document.execCommand("insertText", false, "a")))
    return times.toSorted((a, b) => a - b)[10]!
  }
  const clipboardData = new DataTransfer()
  clipboardData.setData("text/plain", log)
  const paste = await timed(() =>
    field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true })),
  )
  const own = await key()

  const bare = field.cloneNode(true) as HTMLElement
  field.after(bare)
  bare.focus()
  getSelection()!.collapse(bare, bare.childNodes.length)
  return { paste, own, bare: await key() }
}, log)

console.log(`pasting 3,000 lines: ${figures.paste.toFixed(0)} ms`)
console.log(`a key in them: ${figures.own.toFixed(1)} ms, in a bare element ${figures.bare.toFixed(1)} ms`)
await quit()
rmSync(home, { recursive: true, force: true, maxRetries: 10 })
