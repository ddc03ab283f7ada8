// What MCP servers add to a round of the agent loop.
import { Context, Effect, Layer } from "effect"
import { whollyDisabled } from "../../../contract/permission.ts"
import { isRecord } from "../../../contract/record.ts"
import type { ModelTools } from "../../llm/input.ts"
import { convertTool } from "../../mcp/convert.ts"
import { mcpNode } from "../../mcp/mcp.ts"
import type { McpToolEntry } from "../../mcp/mcp.ts"
import { makeGlobalNode } from "../../runtime/node.ts"
import type { Turn } from "../../session/turn.ts"
import { Image, imageNode } from "../look/image.ts"
import { Truncate, truncateNode } from "../output/truncate.ts"
import { ToolRun, toolRunNode } from "../run.ts"
import { McpCall, mcpCallNode } from "./call.ts"
import { makeResourceTools, MCP_RESOURCE_TOOLS } from "./resources.ts"
import { formatMcpToolContent } from "./result.ts"

export class McpTools extends Context.Service<
  McpTools,
  {
    /** `builtIn`: the names that no server's tool may take. */
    readonly forTurn: (turn: Turn, builtIn: ReadonlyArray<string>) => Effect.Effect<ModelTools>
  }
>()("@kestrune/McpTools") {}

const layer = Layer.effect(
  McpTools,
  Effect.gen(function* () {
    const calls = yield* McpCall
    const images = yield* Image
    const truncate = yield* Truncate
    const { modelTool } = yield* ToolRun
    const resourceTools = yield* makeResourceTools

    const offer = (turn: Turn, tool: McpToolEntry) => {
      const { description, inputSchema } = convertTool(tool.def, tool.client, tool.timeout)
      return modelTool(
        turn,
        { description, inputSchema },
        Effect.fnUntraced(function* (args, context) {
          const { content, metadata } = yield* calls.call(tool, args, context)
          const { text, attachments } = yield* formatMcpToolContent(images, content)
          const { content: output, ...cut } = yield* truncate.output(text, {}, turn.agent)
          // the page opens what this names
          const { outputPath, ...own } = isRecord(metadata) ? metadata : {}
          return { title: "", metadata: { ...own, ...cut }, output, attachments, content }
        }),
      )
    }

    return McpTools.of({
      forTurn: Effect.fn("McpTools.forTurn")(function* (turn, builtIn) {
        const rules = [...turn.agent.permission, ...(turn.session.permission ?? [])]
        const reserved = [...builtIn, ...Object.values(MCP_RESOURCE_TOOLS)]
        const offered = Object.values(yield* calls.offered({ rules, reserved }))
        const own = yield* Effect.all(Object.fromEntries(offered.map((tool) => [tool.key, offer(turn, tool)])))
        const reading = whollyDisabled("read", rules) ? {} : yield* resourceTools(turn, () => true)
        return { ...Object.fromEntries(Object.entries(reading).filter(([id]) => !whollyDisabled(id, rules))), ...own }
      }),
    })
  }),
)

export const mcpToolsNode = makeGlobalNode({
  service: McpTools,
  implementation: layer,
  dependencies: [mcpNode, mcpCallNode, imageNode, truncateNode, toolRunNode],
})
