import type { Page } from "playwright"

export const plusButton = (page: Page) => page.getByRole("button", { name: "Добавить к сообщению" })

export const quickItem = (page: Page, name: string) => page.getByRole("menuitem", { name: new RegExp(`^${name}`) })

/** Chooses an entry of the composer's menu. */
export const quickAction = async (page: Page, name: string) => {
  await plusButton(page).click()
  await quickItem(page, name).click()
}

export const strategiesDialog = (page: Page) => page.getByRole("dialog", { name: "Стратегии" })

export const strategyButton = (page: Page, name: string) =>
  strategiesDialog(page).getByRole("button", { name, exact: true })

/** Above the composer, while a strategy is chosen. */
export const strategyBar = (page: Page) => page.locator("[data-slot=composer-strategy]")

export const tour = (page: Page) => page.locator("[data-corvane-tour-overlay]")
