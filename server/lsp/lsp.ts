import { Context, Effect, Layer } from "effect"
import { makeGlobalNode } from "../runtime/node.ts"
import type { Diagnostic } from "./diagnostic.ts"

/** The language servers of the project. */
export class LSP extends Context.Service<
  LSP,
  {
    /** Tells them that the file has changed, and waits until they have looked at it. */
    readonly touchFile: (path: string, mode: "document") => Effect.Effect<void>
    /** By normalised path. */
    readonly diagnostics: () => Effect.Effect<Readonly<Record<string, ReadonlyArray<Diagnostic>>>>
  }
>()("@kestrune/LSP") {}

// no language server is started yet
export const lspNode = makeGlobalNode({
  service: LSP,
  implementation: Layer.succeed(LSP, { touchFile: () => Effect.void, diagnostics: () => Effect.succeed({}) }),
})
