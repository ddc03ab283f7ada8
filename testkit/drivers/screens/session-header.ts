import type { Page } from "playwright"

export const sessionTitle = (page: Page) => page.locator("[data-component=timeline-header]").getByRole("heading")

export const titleEditor = (page: Page) => page.getByRole("textbox", { name: "Переименовать" })

export const openSessionMenu = (page: Page) => page.locator("[data-component=timeline-header] [aria-haspopup]").click()

export const sessionAction = async (page: Page, name: string) => {
  await openSessionMenu(page)
  await page.getByRole("menuitem", { name }).click()
}
