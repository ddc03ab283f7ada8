import type { Page } from "playwright"

/** Uses a page as somebody without a mouse does, and reads back what a screen reader says. */
export const keyboard = (page: Page) => {
  // a frame for each key: nobody types faster than the page draws
  const press = async (...keys: readonly string[]) => {
    for (const key of keys) {
      await page.keyboard.press(key)
      await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn))))
    }
  }

  /** What has the focus, in the words of the accessibility tree: `textbox "Project name": Afisha`. */
  const heard = async (): Promise<string> => {
    const [line = ""] = (await page.locator(":focus").ariaSnapshot()).split("\n")
    return line.replace(/^- /, "").replace(/ \[active\]|:$/g, "")
  }

  /** Presses Tab until the focus is on `selector` or in it. */
  const tabTo = async (selector: string) => {
    const target = page.locator(selector)
    for (let presses = 0; presses < 200; presses++) {
      await press("Tab")
      if (await target.evaluate((element) => element.contains(document.activeElement))) return
    }
    throw new Error(`Tab never reaches ${selector}`)
  }

  return { press, type: (text: string) => page.keyboard.type(text, { delay: 30 }), heard, tabTo }
}
