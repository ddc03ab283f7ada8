import { expect, test } from "vitest"
import { handleDocumentSearchKeydown } from "./menu-search.ts"

test.for([
  [["x"], "abcxd", 4, 4],
  [["Backspace", "Delete", "Delete"], "ab", 2, 2],
  [["+ArrowLeft", "+ArrowLeft", "+ArrowRight"], "abcd", 2, 3],
  [["+Home", "ArrowRight"], "abcd", 3, 3],
  [["+Home", "Backspace", "Backspace"], "d", 0, 0],
] as const)("%j, pressed beside the field with its caret at 3", ([keys, text, start, end]) => {
  const field = document.body.appendChild(Object.assign(document.createElement("input"), { value: "abcd" }))
  field.setSelectionRange(3, 3)
  let value = field.value
  for (const key of keys) {
    const event = new KeyboardEvent("keydown", { key: key.replace("+", ""), shiftKey: key.startsWith("+") })
    expect(handleDocumentSearchKeydown(field, event, value, (next) => (value = next))).toBe(true)
  }
  expect([value, field.value, field.selectionStart, field.selectionEnd]).toEqual([text, text, start, end])
  field.remove()
})
