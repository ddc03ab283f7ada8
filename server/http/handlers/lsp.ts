import { Effect } from "effect"
import { Format } from "../../lsp/format.ts"
import { LSP } from "../../lsp/lsp.ts"
import type { Handlers } from "../handler.ts"

export const lspHandlers = {
  "lsp.status": Effect.fn("InstanceHttpApi.lsp")(function* () {
    return yield* (yield* LSP).status()
  }),
  "formatter.status": Effect.fn("InstanceHttpApi.formatter")(function* () {
    return yield* (yield* Format).status()
  }),
} satisfies Handlers
