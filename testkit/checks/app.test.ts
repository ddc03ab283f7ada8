import { expect, test } from "vitest"
import { appChecks } from "./app.ts"

test.each(Object.entries(appChecks))("%s", { timeout: 300_000 }, async (_, check) => {
  await expect(check(1)).resolves.toBeUndefined()
})
