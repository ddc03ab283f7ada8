import { startBuiltGallery } from "../../../testkit/commands/gallery-server.ts"

// from the press on the button to the first frame that shows the menu's 30 items
const gallery = await startBuiltGallery()
const page = await gallery.browser.newPage()
await page.goto(`${gallery.url}?section=menus`)
const button = page.locator("[data-test=menu-30]")
const times: number[] = []
for (let round = 0; round < 12; round++) {
  await button.evaluate((element) =>
    element.addEventListener(
      "pointerdown",
      (event) => {
        const look = () => {
          if (document.querySelectorAll("[role=menuitem]").length < 30) return requestAnimationFrame(look)
          // a task that follows the frame: by then it is drawn
          return setTimeout(() => (document.title = String(performance.now() - event.timeStamp)))
        }
        requestAnimationFrame(look)
      },
      { capture: true, once: true },
    ),
  )
  await page.evaluate(() => (document.title = ""))
  await button.click()
  await page.waitForFunction(() => document.title !== "")
  times.push(Number(await page.title()))
  await page.keyboard.press("Escape")
  await page.waitForFunction(() => !document.querySelector("[role=menu]"))
}
const sorted = times.toSorted((a, b) => a - b)
console.log(
  `menu of 30 items, press to frame: ${sorted[6]!.toFixed(0)} ms in the middle, ${sorted.at(-1)!.toFixed(0)} ms at most`,
)
await gallery.close()
