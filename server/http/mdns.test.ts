import { createSocket } from "node:dgram"
import { once } from "node:events"
import { Effect, Logger, Scope } from "effect"
import { expect, onTestFinished, test } from "vitest"
import { setupMdns } from "./mdns.ts"

test("a server that can't announce itself goes on", async ({ skip }) => {
  const other = createSocket("udp4")
  onTestFinished(() => void other.close())
  const bound = once(other.bind(5353), "listening").then(
    () => true,
    () => false,
  )
  if (!(await bound)) return skip("this machine announces services itself")
  const logged: string[] = []
  const logger = Logger.layer([Logger.make(({ message }) => void logged.push(JSON.stringify(message)))])
  const options = { port: 1, hostname: "0.0.0.0", mdns: true }
  const withdraw = await Effect.runPromise(setupMdns(options, 1, Scope.makeUnsafe()).pipe(Effect.provide(logger)))
  await expect.poll(() => logged.join()).toContain("EADDRINUSE")
  await Effect.runPromise(withdraw!)
})
