import { createMemo, createSignal } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { codeLine } from "../../../testkit/fixtures/long-diff.ts"
import { mountKit } from "../../../testkit/gallery/mount-kit.tsx"
import { excerptOfText } from "../../ui/line-range.ts"
import { File } from "../viewer/file.tsx"
import { createLineCommentControllerV2 } from "./controller.tsx"
import { createLineCommentSlots } from "./state.ts"

test("changes of the file move neither the note being written nor, if the user has left it, the view", async () => {
  await page.viewport(1000, 700)
  const [lines, setLines] = createSignal(Array.from({ length: 400 }, (_, at) => codeLine(at + 1)))
  let choose!: () => void
  const { container } = mountKit(() => {
    const text = createMemo(() => lines().join("\n"))
    const { viewerProps } = createLineCommentControllerV2({
      comments: () => [],
      draftKey: () => "long.ts",
      state: createLineCommentSlots(),
      excerptOf: (range) => excerptOfText(text(), range),
      text,
      onSubmit: () => {},
    })
    choose = () => viewerProps.onLineSelectionEnd({ start: 100, end: 100 })
    return (
      <div data-area style={{ height: "600px", overflow: "auto" }}>
        <File {...viewerProps} mode="text" file={{ name: "long.ts", contents: text() }} />
      </div>
    )
  })
  const add = async (above: string[], below: string[]) => {
    setLines((lines) => [...above, ...lines, ...below])
    await new Promise((done) => setTimeout(done, 300))
  }
  const area = await vi.waitUntil(() => container.querySelector("[data-area]"))
  await vi.waitUntil(() => area.scrollHeight > 9000)
  choose()
  const field = await vi.waitUntil(() => container.querySelector("textarea"))
  await vi.waitUntil(() => document.activeElement === field)
  await userEvent.keyboard("half")
  await add([], ["last"])
  const { top } = field.getBoundingClientRect()
  for (const added of [["a"], ["b", "c"], ["d"]]) await add(added, [])
  expect.soft(field.getBoundingClientRect().top).toBeCloseTo(top, -1)
  area.scrollTop = 6000
  await add([], ["new last"])
  expect(area.scrollTop).toBe(6000)
})
