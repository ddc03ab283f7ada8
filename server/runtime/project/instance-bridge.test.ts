import { Effect } from "effect"
import { expect, test } from "vitest"
import { InstanceBridge, withAmbient } from "./instance-bridge.ts"
import { InstanceRef } from "./instance.ts"

const instance = (directory: string) => {
  const project = { id: "p", worktree: directory, sandboxes: [], time: { created: 0, updated: 0 } }
  return { directory, worktree: directory, project }
}
const here = Effect.map(InstanceRef, (current) => current?.directory)

test("plain code works for the instance in which its bridge was made", async () => {
  const make = (directory: string) =>
    Effect.runSync(Effect.provideService(InstanceBridge.make(), InstanceRef, instance(directory)))
  const [a, b] = [make("/a"), make("/b")]
  const start = () => Effect.runPromise(withAmbient(Effect.andThen(Effect.sleep(1), here)))
  const later = (bridge: typeof a) =>
    new Promise((done) =>
      setTimeout(
        bridge.bind(() => done(start())),
        1,
      ),
    )
  expect(await Promise.all([later(a), later(b), start()])).toEqual(["/a", "/b", undefined])
  expect(await a.promise(here)).toBe("/a")
  expect(await Effect.runPromise(b.run(here))).toBe("/b")
  expect(await Effect.runPromise(Effect.flip(b.run(Effect.fail("no"))))).toBe("no")
  await expect(a.promise(Effect.die(new Error("why")))).rejects.toThrow("why")
})

test("interrupting a bridged task ends it", async () => {
  let ended = false
  const { run } = Effect.runSync(InstanceBridge.make())
  const task = Effect.onInterrupt(Effect.never, () => Effect.sync(() => void (ended = true)))
  await Effect.runPromise(Effect.timeoutOption(run(task), 20))
  expect(ended).toBe(true)
})
