import { expect, it } from "vitest"
import { namesakePlaces } from "./namesakes.ts"

it("tells projects of one name apart by the end of their paths", () => {
  const places = namesakePlaces([
    ...["/work/app", "/test/app", "/a/x/lib", "/b/x/lib", "/alone"].map((worktree) => ({ worktree })),
    ...["C:\\one", "C:\\two"].map((worktree) => ({ worktree, name: "Shop" })),
  ])
  expect([...places.values()]).toEqual(["work", "test", "a/x", "b/x", "one", "two"])
})
