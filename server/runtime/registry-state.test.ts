import { Effect, Exit, Scope } from "effect"
import { expect, test } from "vitest"
import { State } from "./registry-state.ts"

const make = () => {
  let rebuilds = 0
  const state = State.create({
    initial: () => ({ list: [] as string[], text: "" }),
    draft: (value) => ({ add: (name: string) => void value.list.push(name), value }),
    finalize: ({ value }) => {
      rebuilds++
      value.text = value.list.join()
    },
  })
  return { state, rebuilds: () => rebuilds, text: () => state.get().text }
}
const run = <A>(task: Effect.Effect<A, never, Scope.Scope>) => Effect.runPromise(Effect.scoped(task))

test("changes apply in their order, until they are taken back or their scope ends", () =>
  run(
    Effect.gen(function* () {
      const { state, rebuilds, text } = make()
      const scope = Scope.makeUnsafe()
      const slow = state.transform(({ add }) =>
        Effect.andThen(
          Effect.sleep(5),
          Effect.sync(() => add("slow")),
        ),
      )
      const first = yield* slow
      yield* Scope.provide(
        state.transform(({ add }) => add("quick")),
        scope,
      )
      const before = state.get()
      expect(text()).toBe("slow,quick")
      yield* Effect.all([first.dispose, first.dispose], { concurrency: 2 })
      expect([text(), before.text, rebuilds()]).toEqual(["quick", "slow,quick", 3])
      yield* Scope.close(scope, Exit.void)
      expect(text()).toBe("")
    }),
  ))

test("a batch rebuilds each state once, at its end", () =>
  run(
    Effect.gen(function* () {
      const [a, b] = [make(), make()]
      yield* State.batch(
        Effect.gen(function* () {
          for (let index = 0; index < 10; index++) yield* a.state.transform(({ add }) => add(`${index}`))
          const gone = yield* b.state.transform(({ add }) => add("gone"))
          yield* gone.dispose
          expect(a.text()).toBe("")
        }),
      )
      expect([a.text(), a.rebuilds(), b.text(), b.rebuilds()]).toEqual(["0,1,2,3,4,5,6,7,8,9", 1, "", 1])
    }),
  ))

test("a change that throws leaves the value as it was", () =>
  run(
    Effect.gen(function* () {
      const { state, text } = make()
      yield* state.transform(({ add }) => add("kept"))
      const failed = yield* Effect.exit(
        state.transform(() => {
          throw new Error("broken")
        }),
      )
      expect([Exit.isFailure(failed), text()]).toEqual([true, "kept"])
    }),
  ))
