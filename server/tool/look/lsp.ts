// The tool "lsp": what the project's language servers know of a place in the code.
import { pathToFileURL } from "node:url"
import { Effect, Schema } from "effect"
import { LSP } from "../../lsp/lsp.ts"
import type { Position } from "../../lsp/lsp.ts"
import { requireInstance } from "../../runtime/project/instance.ts"
import { FSUtil } from "../../runtime/system/file-system.ts"
import { nameOf } from "../file-access.ts"
import { define, ToolError } from "../tool.ts"
import type { ToolContext } from "../tool.ts"

const fromOne = (description: string) => Schema.Int.check(Schema.isGreaterThanOrEqualTo(1)).annotate({ description })

const Parameters = Schema.Struct({
  operation: Schema.Literals([
    "goToDefinition",
    "findReferences",
    "hover",
    "documentSymbol",
    "workspaceSymbol",
    "goToImplementation",
    "prepareCallHierarchy",
    "incomingCalls",
    "outgoingCalls",
  ]).annotate({ description: "The LSP operation to perform" }),
  filePath: Schema.String.annotate({ description: "The absolute or relative path to the file" }),
  line: fromOne("The line number (1-based, as shown in editors)"),
  character: fromOne("The character offset (1-based, as shown in editors)"),
  query: Schema.optional(
    Schema.String.annotate({ description: "Search query for workspaceSymbol. Empty string requests all symbols." }),
  ),
})
type Parameters = typeof Parameters.Type

const description = `Asks the project's language servers about the code. It knows what a name means, where Grep only finds its letters.

- goToDefinition, goToImplementation, findReferences and hover (type and documentation) are about the name at the position.
- prepareCallHierarchy gives the function at the position, incomingCalls who calls it, outgoingCalls what it calls.
- documentSymbol lists the file's symbols, workspaceSymbol searches all of them by \`query\`. Both ignore the position; the file chooses the server.
- You count lines and characters from 1. The results count them from 0.`

export const LspTool = define(
  "lsp",
  Effect.gen(function* () {
    const files = yield* FSUtil
    const lsp = yield* LSP
    const operations = {
      goToDefinition: lsp.definition,
      findReferences: lsp.references,
      hover: lsp.hover,
      documentSymbol: ({ file }: Position) => lsp.documentSymbol(pathToFileURL(file).href),
      workspaceSymbol: ({ query = "" }: Pick<Parameters, "query">) => lsp.workspaceSymbol(query),
      goToImplementation: lsp.implementation,
      prepareCallHierarchy: lsp.prepareCallHierarchy,
      incomingCalls: lsp.incomingCalls,
      outgoingCalls: lsp.outgoingCalls,
    }

    return {
      description,
      parameters: Parameters,
      execute: Effect.fnUntraced(function* (args: Parameters, context: ToolContext) {
        const { operation, line, character, query } = args
        const instance = yield* requireInstance
        const file = yield* context.files.reach(args.filePath, "read")
        const { title, metadata } = subjectOf(args, file, nameOf(instance, file))
        yield* context.ask({ permission: "lsp", patterns: ["*"], always: ["*"], metadata })
        if (!(yield* files.existsSafe(file)))
          return yield* new ToolError({ message: `File not found: ${file}`, reason: "missing" })
        if (!(yield* lsp.hasClients(file)))
          return yield* new ToolError({ message: "No LSP server available for this file type." })
        yield* lsp.touchFile(file, "document")
        const input = { file, line: line - 1, character: character - 1, query }
        const result = yield* operations[operation](input)
        const output = result.length ? JSON.stringify(result, null, 2) : `No results found for ${operation}`
        return { title, metadata: { result }, output }
      }),
    }
  }),
)

const subjectOf = ({ operation, line, character }: Parameters, filePath: string, name: string) => {
  if (operation === "workspaceSymbol") return { title: operation, metadata: { operation } }
  if (operation === "documentSymbol") return { title: `${operation} ${name}`, metadata: { operation, filePath } }
  return { title: `${operation} ${name}:${line}:${character}`, metadata: { operation, filePath, line, character } }
}
