import type { Page } from "playwright"

export const homeTitle = (page: Page) => page.getByRole("heading", { name: "Папки проектов" })

export const homeButton = (page: Page) => page.getByRole("button", { name: "Папки проектов" })

/** From home to an empty draft in the project. */
export const newSession = (page: Page) => page.getByRole("button", { name: "Новая сессия" }).first().click()

export const sessionRow = (page: Page, title: string) => page.getByRole("button", { name: title, exact: true }).first()
