import { expect, it, vi } from "vitest"
import { openWidget } from "../../../testkit/drivers/screens/terminal-widget.ts"
import { WRITE_PIECE } from "./settings.ts"
import { createOutput, terminalWriter } from "./writer.ts"

it("joins what arrives during a write, and settles when all is written", async () => {
  const writes: Array<[string, () => void]> = []
  const writer = terminalWriter((text, done) => writes.push([text, done]))
  const settled = vi.fn()
  writer.push("a")
  writer.flush(settled)
  writer.push("b")
  writer.push("c")
  await Promise.resolve()
  expect(writes.map(([text]) => text)).toEqual(["a"])
  writes[0]![1]()
  await Promise.resolve()
  expect([writes[1]![0], settled.mock.calls.length]).toEqual(["bc", 0])
  writes[1]![1]()
  expect(settled).toHaveBeenCalledOnce()
})

it("hands long output over in pieces", async () => {
  const pieces: string[] = []
  const output = createOutput((text, done) => (pieces.push(text), queueMicrotask(done)), false)
  output.push("x".repeat(2 * WRITE_PIECE + 1))
  await new Promise<void>(output.flush)
  expect(pieces.map(({ length }) => length)).toEqual([WRITE_PIECE, WRITE_PIECE, 1])
})

it.each([
  [true, ["\x1b[A", "\x1b[1;8R"]],
  [false, ["\x1b[A", "\x1b[?1;2c", "\x1b[1;4R", "\x1b[?2004;2$y", "\x1b[1;8R"]],
])("answers old questions only when they are heard for the first time (replay: %s)", async (replays, sent) => {
  const { terminal } = openWidget({ cols: 20, rows: 4 })
  const output = createOutput((text, done) => terminal.write(text, done), replays)
  const heard: string[] = []
  terminal.onData((data) => output.isStaleAnswer(data) || heard.push(data))
  output.push("old\x1b[c\x1b[6n\x1b[?2004$p")
  terminal.input("\x1b[A") // the user's key counts in any case
  output.endReplay()
  output.push(" new\x1b[6n")
  await new Promise<void>(output.flush)
  expect(heard).toEqual(sent)
})
