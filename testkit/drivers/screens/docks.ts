import type { Page } from "playwright"

export const allowOnce = (page: Page) => page.getByRole("button", { name: "Разрешить один раз" }).click()
