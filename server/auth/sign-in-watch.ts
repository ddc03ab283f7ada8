// Notices a sign-in that another program has stored, such as "corvane login": its models are there at once.
import { Effect, Layer } from "effect"
import { mkdirSync, watch } from "node:fs"
import { basename, dirname } from "node:path"
import { ConnectionUpdated } from "../../contract/provider-auth.ts"
import { Provider, providerNode } from "../llm/provider/provider.ts"
import { errorMessage } from "../runtime/error.ts"
import { EventV2Bridge, eventBridgeNode } from "../runtime/store/event-bridge.ts"
import { makeGlobalNode } from "../runtime/node.ts"
import { Auth, authNode } from "./store/auth.ts"
import { credentialFile } from "./store/credential-file.ts"

/** In milliseconds: what this server has stored itself is told by then. */
const pause = 200

const layer = Layer.effectDiscard(
  Effect.gen(function* () {
    const auth = yield* Auth
    const provider = yield* Provider
    const events = yield* EventV2Bridge
    const stored = Effect.map(auth.all(), Object.keys)
    let known = yield* stored
    const stop = yield* events.listen(({ type }) =>
      type === ConnectionUpdated.type ? Effect.map(stored, (ids) => void (known = ids)) : Effect.void,
    )
    yield* Effect.addFinalizer(() => stop)
    const look = Effect.gen(function* () {
      const added = (yield* stored).filter((id) => !known.includes(id))
      if (added.length) yield* provider.invalidateCatalog()
      for (const integrationID of added) yield* events.publish(ConnectionUpdated, { integrationID })
      known = yield* stored
    })

    const fork = Effect.runForkWith(yield* Effect.context<never>())
    let timer: NodeJS.Timeout | undefined
    const start = Effect.try(() => {
      mkdirSync(dirname(credentialFile), { recursive: true, mode: 0o700 })
      return watch(dirname(credentialFile), { persistent: false }, (_, name) => {
        if (name !== basename(credentialFile)) return
        clearTimeout(timer)
        timer = setTimeout(() => fork(look), pause).unref()
      }).on("error", () => {}) // nobody needs it to work on
    })
    yield* Effect.acquireRelease(start, (watcher) =>
      Effect.sync(() => {
        clearTimeout(timer)
        watcher.close()
      }),
    ).pipe(Effect.catch(({ cause }) => Effect.logWarning("sign-ins are not watched", { error: errorMessage(cause) })))
  }),
)

export const signInWatchNode = makeGlobalNode({
  service: "sign-in-watch",
  implementation: layer,
  dependencies: [authNode, providerNode, eventBridgeNode],
})
