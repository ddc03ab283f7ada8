import { expect, test } from "vitest"
import { checkStart, checkThemes } from "./themes.ts"

test("every theme can be read, and no two are alike", async () => {
  const { lines, problems } = await checkThemes()
  expect(lines[0]).toBe("38 themes")
  expect(problems).toEqual([])
})

test("colours are there before the first script, and the last choice counts", async () => {
  expect(await checkStart()).toEqual([])
})
