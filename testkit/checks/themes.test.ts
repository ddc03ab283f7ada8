import { expect, test } from "vitest"
import { checkThemes } from "./themes.ts"

test("every theme can be read, and no two are alike", { timeout: 240_000 }, async () => {
  const { lines, problems } = await checkThemes()
  expect(lines[0]).toBe("38 themes")
  expect(problems).toEqual([])
})
