import { expect, test } from "vitest"
import { fillPath, hints, initialize_default, review_default } from "./commands.ts"

test("templates say which arguments they want", () => {
  expect(hints("$2 $10 $1 $2 $ARGUMENTS")).toEqual(["$1", "$10", "$2", "$ARGUMENTS"])
  expect(hints("plain")).toEqual([])
  expect(hints(review_default)).toEqual(["$ARGUMENTS"])
})

test("a path is inserted as it is", () => {
  expect(fillPath(initialize_default, "/a/$&/$1")).toContain("`/a/$&/$1`")
  expect(fillPath(review_default, "/a")).toBe(review_default)
  expect(initialize_default.replaceAll("\r\n", "")).not.toMatch(/[\r\n]/)
})
