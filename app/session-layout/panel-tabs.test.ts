import { createRoot, createSignal } from "solid-js"
import { expect, test, vi } from "vitest"
import { createPathHelpers } from "../state/paths.ts"
import { createSessionOwnership } from "./ownership.ts"
import { createOpenReviewFile, createSessionTabs } from "./panel-tabs.ts"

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

test("a file that arrives after the user has left its session opens nowhere, also when they are back", async () => {
  const [session, goTo] = createSignal("a")
  const openTab = vi.fn()
  const open = createOpenReviewFile({
    capture: createRoot(() => createSessionOwnership(session)).capture,
    ...{ showAllFiles() {}, async loadFile() {}, tabForPath: paths.tab, openTab, setActive() {} },
  })
  const late = open("late.ts")
  goTo("b")
  goTo("a")
  await Promise.all([late, open("now.ts")])
  expect(openTab.mock.calls).toEqual([["file://now.ts"]])
})
