import { expect, test } from "vitest"
import { getDiagnostics, patchFiles } from "./change-records.ts"

test("a file's first three errors are found by the path that the tool reports", () => {
  const at = (line: number, severity = 1) => ({
    severity,
    message: `m${line}`,
    range: { start: { line, character: 4 } },
  })
  const byFile = { "/p/a.ts": [at(0), at(1, 2), at(2), at(3), at(4)], "/p/b.ts": [at(9)] }
  expect(getDiagnostics(byFile, "/p/a.ts", "a.ts").map(({ place }) => place)).toEqual(["1:5", "3:5", "4:5"])
  expect(getDiagnostics(byFile, undefined, "/p/b.ts")).toEqual([{ place: "10:5", message: "m9" }])
  expect(getDiagnostics(byFile, "constructor")).toEqual([])
})

test("a patch lists the entries that have a known type, a path and something to show", () => {
  const entries = [
    { type: "update", filePath: "/p/a", relativePath: "a", diff: "@@", additions: "2" },
    { type: "add", filePath: "/p/b", after: "" },
    { type: "rename", filePath: "/p/c", patch: "@@" },
    { type: "delete", filePath: "/p/d", patch: "" },
    { type: "move", patch: "@@" },
    null,
  ]
  expect(patchFiles(entries)).toMatchObject([{ file: "a", patch: "@@", additions: 0 }, { file: "/p/b" }])
})
