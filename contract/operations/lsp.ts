import { Schema } from "effect"
import { FormatterStatus, LspStatus } from "../lsp.ts"
import type { Descriptions } from "../operation.ts"

export const lspOperations = {
  "lsp.status": { answer: Schema.Array(LspStatus) },
  "formatter.status": { answer: Schema.Array(FormatterStatus) },
} as const satisfies Descriptions
