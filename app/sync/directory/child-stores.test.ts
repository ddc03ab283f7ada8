import { expect, test } from "vitest"
import { pickDirectoriesToEvict } from "./child-stores.ts"

const minutes = (count: number) => count * 60_000

test.each([
  [0, ["idle", "just idle"]],
  [1, ["idle", "just idle"]],
  [3, ["idle", "just idle", "older"]],
  [9, ["idle", "just idle", "older", "used"]],
])("with %i stores too many %j go", (overflow, gone) => {
  const stores = { used: 5, "just idle": 20, older: 10, idle: 60 }
  const unpinned = Object.entries(stores).map(([key, age]) => ({ key, lastAccessAt: minutes(100 - age) }))
  expect(pickDirectoriesToEvict(unpinned, overflow, minutes(100))).toEqual(gone)
})
