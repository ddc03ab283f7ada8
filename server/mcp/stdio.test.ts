import fs from "node:fs/promises"
import { syncBuiltinESMExports } from "node:module"
import { join } from "node:path"
import { expect, onTestFinished, test, vi } from "vitest"
import { StdioTransport } from "./stdio.ts"

const transportTo = (...command: string[]) =>
  new StdioTransport({
    name: "own",
    directory: import.meta.dirname,
    timeout: 0,
    callTimeout: 0,
    entry: { type: "local", command },
  })

test("large messages cost little, one that is too large is left out, and lines may come in pieces", async () => {
  const script = `
    const send = (id, text) => process.stdout.write(JSON.stringify({ jsonrpc: "2.0", id, result: { text } }) + "\\n")
    send(1, "x".repeat(30_000_000)); send(2, "x".repeat(40_000_000)); send(3, "é\\u2028")`
  const transport = transportTo(process.execPath, "-e", script)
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

test("a server on a drive that is away doesn't start any more if it is closed before the drive is back", async () => {
  const drive = join(import.meta.dirname, "drive")
  const back = Promise.withResolvers<void>()
  const { stat } = fs
  vi.spyOn(fs, "stat").mockImplementation(async (path): Promise<any> => {
    if (String(path).startsWith(drive)) await back.promise
    return stat(path)
  })
  syncBuiltinESMExports()
  onTestFinished(() => {
    vi.restoreAllMocks()
    syncBuiltinESMExports()
  })
  const transport = transportTo(join(drive, "server"))
  const started = transport.start()
  await transport.close()
  back.resolve()
  await expect(started).rejects.toThrow("Not connected")
})
