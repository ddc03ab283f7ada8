// Runs the hooks of the current instance's plug-ins.
import { Context, Effect, Layer } from "effect"
import type { Auth } from "../../contract/auth.ts"
import type { ProviderModel } from "../../contract/model.ts"
import type { ProviderInfo } from "../../contract/provider.ts"
import { makeGlobalNode } from "../runtime/node.ts"

/** What one plug-in offers. Hooks with a point in their name take an input and change an output. */
export interface Hooks {
  readonly auth?: {
    readonly provider: string
    /** Adapter options for the stored credential. */
    readonly loader?: (
      getCredential: () => Promise<Auth | undefined>,
      provider: ProviderInfo,
    ) => Promise<Readonly<Record<string, unknown>> | undefined>
    readonly methods: ReadonlyArray<unknown>
  }
  readonly provider?: {
    readonly id: string
    /** Takes the place of the provider's models. */
    readonly models?: (
      provider: ProviderInfo,
      /** `problem` is for saying why there are no models. */
      context: { readonly auth: Auth | undefined; problem?: { readonly message: string; readonly kind: string } },
    ) => Promise<Readonly<Record<string, ProviderModel>>>
  }
  readonly [name: string]: unknown
}

export class Plugin extends Context.Service<
  Plugin,
  {
    readonly init: () => Effect.Effect<void>
    /** Runs the hook of every plug-in, in load order. Hooks change the output in place, and it is returned. */
    readonly trigger: <Output extends object>(name: string, input: object, output: Output) => Effect.Effect<Output>
    readonly list: () => Effect.Effect<ReadonlyArray<Hooks>>
  }
>()("@kestrune/Plugin") {}

// no plug-in is loaded yet
const layer = Layer.succeed(Plugin, {
  init: () => Effect.void,
  trigger: (_name, _input, output) => Effect.succeed(output),
  list: () => Effect.succeed([]),
})
export const pluginNode = makeGlobalNode({ service: Plugin, implementation: layer })
