// What MCP servers add to a round of the agent loop.
import { Context, Effect, Layer } from "effect"
import { whollyDisabled } from "../../../contract/permission.ts"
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
        { id: tool.key, description, inputSchema },
        Effect.fnUntraced(function* (args, context, onChange) {
          const { content, metadata } = yield* calls.call(tool, args, context, onChange)
          const files = metadata.corvaneStudioFiles
          const { text, attachments } = yield* formatMcpToolContent(
            images,
            content.filter((item) => item.type !== "resource_link" || !files?.includes(item.uri)),
          )
          const links = files && ["Файлы Студии:", ...files].join("\n")
          const { content: output, ...cut } = yield* truncate.output([links, text].filter(Boolean).join("\n\n"))
          return { title: "", metadata: { ...metadata, ...cut }, output, attachments, content }
        }),
      )
    }

    return McpTools.of({
      forTurn: Effect.fn("McpTools.forTurn")(function* (turn, builtIn) {
        const rules = [...turn.agent.permission, ...(turn.session.permission ?? [])]
        const reserved = [...builtIn, ...Object.values(MCP_RESOURCE_TOOLS)]
        const conversation = { sessionID: turn.session.id, messages: turn.messages }
        const offered = Object.values(yield* calls.offered({ ...conversation, rules, reserved }))
        const own = yield* Effect.all(Object.fromEntries(offered.map((tool) => [tool.key, offer(turn, tool)])))
        const reading = whollyDisabled("read", rules)
          ? {}
          : yield* resourceTools(turn, (server) => calls.mayUse(conversation, server))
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
