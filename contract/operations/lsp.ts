import { Schema } from "effect"
import { FormatterStatus, LspStatus } from "../lsp.ts"
import type { Descriptions } from "../operation.ts"

export const lspOperations = {
  "lsp.status": { answer: Schema.Array(LspStatus), summary: "Get language server status" },
  "formatter.status": { answer: Schema.Array(FormatterStatus), summary: "Get formatter status" },
} as const satisfies Descriptions
