import { Effect, Schema } from "effect"
import { expect, test } from "vitest"
import { contextSource, initialize, reconcile, unavailable } from "./system-context.ts"

/** The source "date" can't be withdrawn. */
const observe = (values: Record<string, string | typeof unavailable>) =>
  Object.entries(values).flatMap(([key, value]) =>
    contextSource({
      key,
      codec: Schema.String,
      load: Effect.succeed(value),
      baseline: (value) => `${key} is ${value}`,
      update: (previous, current) => `${key}: ${previous} to ${current}`,
      ...(key !== "date" && { removed: () => `no ${key}` }),
    }).map((source) => Effect.runSync(source)),
  )
const { snapshot } = initialize(observe({ date: "1", z: "1", a: "1" }))

test.each<[string, Parameters<typeof observe>[0], unknown]>([
  ["nothing", { date: "1", z: "1", a: "1" }, "Unchanged"],
  ["a source that can't be read", { date: "1", z: unavailable, a: "1" }, "Unchanged"],
  ["updates first, then removals by key", { date: "2", b: "1" }, { text: "date: 1 to 2\n\nb is 1\n\nno a\n\nno z" }],
  ["a source that can't be withdrawn", { z: "2" }, { generation: { baseline: "z is 2" } }],
  ["the same while another can't be read", { z: unavailable }, "ReplacementBlocked"],
])("what has changed: %s", (_, values, expected) => {
  expect({ result: reconcile(observe(values), snapshot) }).toMatchObject({ result: expected })
})

test("a stored value of another form needs a new baseline", () => {
  expect(reconcile(observe({ date: "1" }), { date: { value: 1 } })).toHaveProperty("generation")
})
