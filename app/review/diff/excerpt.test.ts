import { expect, test } from "vitest"
import type { SelectedLineRange } from "../../ui/line-range.ts"
import { excerptOf } from "./excerpt.ts"
import { resolveFileDiff } from "./resolve.ts"

const partial = resolveFileDiff({ file: "a", patch: "@@ -100,3 +200,3 @@\n first\n-old\n+new\n last\n" })
const span = (startLine: number, endLine = startLine) => ({ startLine, endLine })
const removed = { ...span(101), text: "old" }

test.each<["unified" | "split", SelectedLineRange, string, object, string?]>([
  ["unified", { start: 101, end: 101, side: "deletions" }, "old", { removed }],
  ["unified", { start: 200, end: 202 }, "first\nnew", { current: span(200, 202), removed }, "first\nnew\nlast"],
  [
    "unified",
    { start: 101, end: 201, side: "deletions", endSide: "additions" },
    "new",
    { current: span(201), removed },
    "new",
  ],
  ["split", { start: 201, end: 202, side: "additions" }, "new\nlast", { current: span(201, 202) }, "new\nlast"],
  ["split", { start: 101, end: 102, side: "deletions" }, "old\nlast", { current: span(202), removed }, "last"],
])("%s, %j", (style, range, preview, diffLines, quote) => {
  expect(excerptOf(partial, style, range)).toEqual({ preview, diffLines, quote })
})
