import { openBenchPage } from "../../testkit/drivers/bench-page.ts"

const page = await openBenchPage()
const now = () => performance.timeOrigin + performance.now()
await page.run(`
  globalThis.ways = []
  probe.stream.listen(({ details: { type, properties } }) => {
    if (type === "command.updated") ways.push(performance.timeOrigin + performance.now() - properties.sent)
  })`)
// each of its own type, or the page would join them
await page.stream(20, 5, () => ({ type: "command.updated", properties: { sent: now() } }))
const ways = (await page.run<number[]>(`return ways`)).toSorted((a, b) => a - b)
const [middle, slow] = [0.5, 0.95].map((share) => ways[Math.floor(ways.length * share)]!.toFixed(1))
console.log(`an event's way from the server's socket to the listener: ${middle} ms, 95 % within ${slow} ms`)

const delta = { sessionID: "ses_1", messageID: "msg_1", partID: "prt_1", field: "text", delta: "word " }
const result = await page.stream(500, 10, () => ({ type: "message.part.delta", properties: delta }))
console.log(`500 deltas a second, read and delivered: ${result}`)
await page.close()
