import { expect, test } from "vitest"
import { errorData, errorFormat, errorMessage } from "./error.ts"

const loop: Record<string, unknown> = {}
loop.self = loop
class Refused {}

test.each([
  [new Error("broken"), "broken"],
  [new TypeError(), "TypeError"],
  [{ message: "said" }, "said"],
  [{ data: { message: "x" } }, "x"],
  ["plain", "plain"],
  [{}, "Error (no message)"],
  [new Refused(), "Refused (no message)"],
  [{ code: undefined }, "Error { code }"],
  [Object.create(null), "Error (no message)"],
  ["", "unknown error"],
  [null, "null"],
  [loop, "Unexpected error (unserializable)"],
])("%o says %s", (value, expected) => {
  expect(errorMessage(value)).toBe(expected)
})

test("the log gets flat fields", () => {
  expect(errorData({ code: 5, why: new Error("inner"), none: undefined, list: [1, 2] })).toMatchObject({
    code: 5,
    why: "inner",
    list: "1,2",
    type: "Error",
  })
  expect(errorData(null)).toEqual({ type: "object", message: "null", formatted: "null" })
  expect(errorData(new Error("a", { cause: "b" }))).toMatchObject({ type: "Error", message: "a", cause: "b" })
  expect(errorFormat({ a: 1 })).toBe('{\n  "a": 1\n}')
})
