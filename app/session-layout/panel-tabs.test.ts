import { createRoot } from "solid-js"
import { expect, test } from "vitest"
import { createPathHelpers } from "../state/files/paths.ts"
import { createSessionTabs } from "./panel-tabs.ts"

const paths = createPathHelpers(() => "/p")

test.for([
  [["file:///p/a.ts", "file://a.ts"], "file:///p/a.ts", true, "file://a.ts"],
  [["context", "file://a.ts"], "gone", true, "file://a.ts"],
  [["preview", "context"], "preview", false, "context"],
  [["preview"], "preview", true, "preview"],
  [[], undefined, true, "review"],
  [[], "review", false, "empty"],
] as const)("of %j with %s active, in a wide window (%s), %s is shown", ([all, active, isWide, shown]) => {
  const { activeTab, openedTabs } = createRoot(() =>
    createSessionTabs({
      tabs: () => ({ all: () => [...all], active: () => active }),
      ...{ pathFromTab: paths.pathFromTab, normalizeTab: paths.tab },
      ...{ review: () => isWide, preview: () => isWide, hasReview: () => true },
    }),
  )
  expect(activeTab()).toBe(shown)
  expect(openedTabs()).toEqual(shown.startsWith("file:") ? [shown] : [])
})
