import { expect, test } from "vitest"
import { checkLanguages } from "./languages.ts"

test("a new user reads Russian, and every language can be chosen", async () => {
  expect((await checkLanguages()).problems).toEqual([])
})
