import { Effect, Layer } from "effect"
import { Plugin, pluginNode } from "../plugin/plugin.ts"
import { InstanceBootstrap } from "./instance-store.ts"
import { makeGlobalNode } from "./node.ts"

/** A service that every instance needs running adds its start to the list, and its node to the dependencies. */
export const bootstrapNode = makeGlobalNode({
  service: InstanceBootstrap,
  implementation: Layer.effect(
    InstanceBootstrap,
    Effect.map(Plugin, (plugins) => {
      const starts: ReadonlyArray<Effect.Effect<void, unknown>> = [
        // in the background: packages may have to be installed, and only what needs plug-ins waits for them
        Effect.asVoid(
          Effect.forkDetach(Effect.catchCause(plugins.init(), (cause) => Effect.logError("plug-ins", cause))),
        ),
      ]
      return { run: Effect.forEach(starts, (start) => start, { discard: true }) }
    }),
  ),
  dependencies: [pluginNode],
})
