import { expect, test } from "vitest"
import { getDirectory, getFilename, getFilenameTruncated } from "./file-name.ts"

test.for([
  ["src/a/b.ts", "src/a/", "b.ts"],
  ["C:\\work\\app\\", "C:/work/", "app"],
  ["b.ts", "/", "b.ts"],
  [undefined, "", ""],
])("%s lies in %s as %s", ([path, directory, name]) => {
  expect([getDirectory(path), getFilename(path)]).toEqual([directory, name])
})

test("a long name keeps its extension, unless that is too long itself", () => {
  const names = ["a/short.ts", "a-rather-long-name.test.ts", ".a-hidden-file-name", "a.extension-without-end"]
  expect(names.map((name) => getFilenameTruncated(name, 12))).toEqual([
    "short.ts",
    "a-rather….ts",
    ".a-hidden-f…",
    "a.extension…",
  ])
})
