import type { Page } from "playwright"

export const allowOnce = (page: Page) => page.getByRole("button", { name: "Разрешить один раз" }).click()

export const permissionDock = (page: Page) => page.locator("[data-component=dock-prompt][data-kind=permission]")

export const questionDock = (page: Page) => page.locator("[data-component=dock-prompt][data-kind=question]")

export const activity = (page: Page) => page.locator("[data-component=session-activity]")

export const foldingDock = (page: Page, name: "todo" | "revert" | "followup") =>
  page.locator(`[data-component=session-${name}-dock]`)
