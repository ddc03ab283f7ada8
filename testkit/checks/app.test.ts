import { expect, test } from "vitest"
import { appChecks } from "./app.ts"

test.each(Object.entries(appChecks))("%s", async (_, check) => {
  await expect(check(1)).resolves.toBeUndefined()
})
