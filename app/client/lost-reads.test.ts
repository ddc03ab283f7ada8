import { expect, test, vi } from "vitest"
import { createLostReads } from "./lost-reads.ts"

test("during a silence, reads are only sent again if they may block the event stream", async () => {
  const send = vi.fn<typeof fetch>(
    (_, init) => new Promise((_, reject) => init!.signal!.addEventListener("abort", () => reject(new Error("lost")))),
  )
  const reads = createLostReads(send)
  const read = () => void reads.fetch("http://127.0.0.1:1/session", { method: "GET" })
  const sentAfter = async (isBack: boolean) => {
    reads.sendAgain(isBack)
    await new Promise((done) => setTimeout(done))
    return send.mock.calls.length
  }
  read()
  expect(await sentAfter(false)).toBe(1)
  expect(await sentAfter(true)).toBe(2)
  for (let more = 0; more < 4; more++) read()
  expect(await sentAfter(false)).toBe(11)
})
