// One call of a server's tool, whoever makes it: the hooks, the permission, the request.
import type { CallToolResult } from "@modelcontextprotocol/sdk/types.js"
import { Context, Effect, Layer } from "effect"
import { whollyDisabled } from "../../../contract/permission.ts"
import type { PermissionRuleset } from "../../../contract/permission.ts"
import { isRecord } from "../../../contract/record.ts"
import { convertTool } from "../../mcp/convert.ts"
import { MCP, mcpNode } from "../../mcp/mcp.ts"
import type { McpToolEntry } from "../../mcp/mcp.ts"
import { errorMessage } from "../../runtime/error.ts"
import { makeGlobalNode } from "../../runtime/node.ts"
import { ToolRun, toolRunNode } from "../run.ts"
import { ToolError } from "../tool.ts"
import type { ToolContext } from "../tool.ts"

export class McpCall extends Context.Service<
  McpCall,
  {
    /** The tools that may be called under the rules, by their keys. No key is `reserved`. */
    readonly offered: (input: {
      readonly rules: PermissionRuleset
      readonly reserved?: ReadonlyArray<string>
    }) => Effect.Effect<Readonly<Record<string, McpToolEntry>>>
    /** Interrupting it tells the server to stop. A request is never repeated. */
    readonly call: (
      tool: McpToolEntry,
      args: unknown,
      context: ToolContext & { readonly callID: string },
    ) => Effect.Effect<CallToolResult, unknown>
  }
>()("@kestrune/McpCall") {}

const layer = Layer.effect(
  McpCall,
  Effect.gen(function* () {
    const mcp = yield* MCP
    const { hooked } = yield* ToolRun

    return McpCall.of({
      offered: Effect.fn("McpCall.offered")(function* ({ rules, reserved }) {
        const tools = Object.entries(yield* mcp.tools(reserved))
        return Object.fromEntries(tools.filter(([key]) => !whollyDisabled(key, rules)))
      }),
      call: ({ key, def, client, timeout }, given, context) =>
        hooked({ tool: key, ...context }, isRecord(given) ? given : {}, (args) =>
          Effect.gen(function* () {
            yield* context.ask({ permission: key, patterns: ["*"], always: ["*"], metadata: {} })
            return yield* Effect.tryPromise({
              try: (signal) => convertTool(def, client, timeout).execute(args, signal),
              catch: (error) => new ToolError({ message: errorMessage(error) }),
            })
          }).pipe(
            Effect.withSpan("Tool.execute", {
              attributes: {
                "tool.name": key,
                "tool.call_id": context.callID,
                "session.id": context.sessionID,
                "message.id": context.messageID,
              },
            }),
          ),
        ),
    })
  }),
)

export const mcpCallNode = makeGlobalNode({
  service: McpCall,
  implementation: layer,
  dependencies: [mcpNode, toolRunNode],
})
