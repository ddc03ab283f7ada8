import { expect, test } from "vitest"
import { strategyScopeIn } from "./strategy-workspace.ts"

test.each([
  ["/home/u/site", "site/src/main.ts", "src/main.ts"],
  ["C:\\Users\\u\\site", "c:/users/u/site/src", "src"],
  ["/srv/copy", "src/main.ts", "src/main.ts"],
  ["/home/u/site", "site", undefined],
])("in %s the strategy works on what was meant in the home folder by %s", (directory, path, expected) => {
  const scope = strategyScopeIn(directory, { from: "/home/u", scope: { kind: "file", path } })
  expect(scope).toEqual(expected ? { kind: "file", path: expected } : { kind: "project" })
})
