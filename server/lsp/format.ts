import { Context, Effect, Layer } from "effect"
import { makeGlobalNode } from "../runtime/node.ts"

/** Runs the code formatters of the project. */
export class Format extends Context.Service<
  Format,
  {
    /** True when one has run over the file. */
    readonly file: (path: string) => Effect.Effect<boolean>
  }
>()("@kestrune/Format") {}

// there are no formatters yet
export const formatNode = makeGlobalNode({
  service: Format,
  implementation: Layer.succeed(Format, { file: () => Effect.succeed(false) }),
})
