import { renderHook } from "@solidjs/testing-library"
import { createSignal } from "solid-js"
import { expect, test } from "vitest"
import type { FileDiff } from "../diff/record.ts"
import { createLoadedDiff } from "./reviewed-file.ts"

test("a summary is replaced only by the answer for its file and its version of the list", async () => {
  const summary: FileDiff = { file: "a", additions: 1, deletions: 0, patch: "" }
  const whole = (file: string, text: string) => ({ ...summary, file, patch: `@@ -0,0 +1 @@\n+${text}\n` })
  const [record, setRecord] = createSignal(summary)
  const [version, setVersion] = createSignal(1)
  const asked: PromiseWithResolvers<FileDiff>[] = []
  const { result: shown } = renderHook(() =>
    createLoadedDiff(record, {
      get diffVersion() {
        return version()
      },
      loadDiff: () => asked[asked.push(Promise.withResolvers()) - 1]!.promise,
    }),
  )
  const answer = async (at: number, diff: FileDiff) => {
    asked[at]!.resolve(diff)
    await asked[at]!.promise
    return shown()
  }
  setVersion(2)
  expect(await answer(0, whole("a", "late"))).toBe(summary)
  expect(await answer(1, whole("b", "another file"))).toBe(summary)
  setVersion(3)
  expect(await answer(2, whole("a", "right"))).toEqual(whole("a", "right"))
  setRecord(whole("a", "listed"))
  expect([shown(), asked.length]).toEqual([whole("a", "listed"), 3])
})
