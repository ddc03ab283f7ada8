import { expect, test } from "vitest"
import { checkLanguages } from "./languages.ts"

test("a new user reads Russian, and every language can be chosen", { timeout: 240_000 }, async () => {
  expect((await checkLanguages()).problems).toEqual([])
})
