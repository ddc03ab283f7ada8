import type { Page } from "playwright"

export const homeTitle = (page: Page) => page.getByRole("heading", { name: "Папки проектов" })

/** The wordmark. A folded sidebar has none. */
export const homeButton = (page: Page) => page.getByRole("button", { name: "Главная" })

export const homeProjects = (page: Page) => page.getByRole("main").getByRole("region", { name: "Проекты" })

export const homeSessions = (page: Page) => page.getByRole("region", { name: "Недавние сессии" })

/** From home to an empty draft in the project, by default the first. */
export const newSession = async (page: Page, project = "") => {
  const row = homeProjects(page).locator("[data-slot=home-project]", { hasText: project }).first()
  await row.locator("[data-action=home-project-menu]").click()
  await page.getByRole("menuitem", { name: "Новая сессия" }).click()
}

/** In the sidebar. */
export const sessionRow = (page: Page, title: string) => page.getByRole("button", { name: title, exact: true }).first()
