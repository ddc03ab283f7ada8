import { Effect, Layer } from "effect"
import { InstanceBootstrap } from "./instance-store.ts"
import { makeGlobalNode } from "./node.ts"

/** A service that every instance needs running adds its start to the list, and its node to the dependencies. */
export const bootstrapNode = makeGlobalNode({
  service: InstanceBootstrap,
  implementation: Layer.sync(InstanceBootstrap, () => {
    const starts: ReadonlyArray<Effect.Effect<void, unknown>> = []
    return { run: Effect.forEach(starts, (start) => start, { discard: true }) }
  }),
})
