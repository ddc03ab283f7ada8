import type { Page } from "playwright"

export const editor = (page: Page) => page.getByRole("textbox", { name: /^(Сообщение|Что сделаем\?)$/ })

/** Types in place of what the editor holds. */
export const write = async (page: Page, text: string) => {
  await editor(page).click()
  await page.keyboard.press("ControlOrMeta+A")
  await page.keyboard.press("Backspace")
  for (const [at, line] of text.split("\n").entries()) {
    if (at > 0) await page.keyboard.press("Shift+Enter")
    await page.keyboard.type(line)
  }
}

/** For `expect.poll`. */
export const written = (page: Page): Promise<string> =>
  editor(page).evaluate((field: HTMLElement) => (field instanceof HTMLTextAreaElement ? field.value : field.innerText))

/** Without a text it sends what is written. */
export const send = async (page: Page, text?: string) => {
  if (text !== undefined) await write(page, text)
  await page.getByRole("button", { name: "Отправить", exact: true }).click()
}
