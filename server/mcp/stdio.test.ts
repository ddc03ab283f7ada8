import { expect, onTestFinished, test } from "vitest"
import { StdioTransport } from "./stdio.ts"

test("large messages cost little, one that is too large is left out, and lines may come in pieces", async () => {
  const script = `
    const send = (id, text) => process.stdout.write(JSON.stringify({ jsonrpc: "2.0", id, result: { text } }) + "\\n")
    send(1, "x".repeat(30_000_000)); send(2, "x".repeat(40_000_000)); send(3, "é\\u2028")`
  const transport = new StdioTransport({
    name: "large",
    directory: import.meta.dirname,
    timeout: 0,
    callTimeout: 0,
    entry: { type: "local", command: [process.execPath, "-e", script] },
  })
  const seen: unknown[] = []
  transport.onmessage = (message) => {
    const { id, result } = message as any
    seen.push([id, result.text.length])
  }
  transport.onerror = (error) => void seen.push(error.message)
  const closed = new Promise<void>((resolve) => (transport.onclose = resolve))
  // they come in hundreds of pieces: to join these one by one takes seconds
  let joined = 0
  const { concat } = Buffer
  Buffer.concat = (...pieces) => {
    const whole = concat(...pieces)
    joined += whole.length
    return whole
  }
  onTestFinished(() => void (Buffer.concat = concat))
  await transport.start()
  await closed
  expect(seen).toEqual([[1, 30_000_000], "A message of 40000045 bytes is too large", [3, 2]])
  expect(joined).toBeLessThan(31_000_000)
})
