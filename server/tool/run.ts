// The one way in which a tool is run, whoever calls it and wherever it comes from.
import { Context } from "effect"
import type { Effect } from "effect"
import type { ModelTool, Turn } from "../session/turn.ts"
import type { ToolContext, ToolOutput } from "./tool.ts"

export interface CallID {
  /** The tool's identifier. */
  readonly tool: string
  readonly sessionID: string
  readonly callID: string
}

export class ToolRun extends Context.Service<
  ToolRun,
  {
    /**
     * A tool for the model call. `run` does one call with the model's arguments; it must do its work inside `hooked`,
     * and may check and ask before that. Its failures and defects reach the model as text.
     */
    readonly modelTool: (
      turn: Turn,
      tool: Pick<ModelTool, "description" | "inputSchema">,
      run: (args: unknown, context: ToolContext & { readonly callID: string }) => Effect.Effect<ToolOutput, unknown>,
    ) => Effect.Effect<ModelTool>
    /** What a call gets to know; for calls that no model makes. */
    readonly context: (
      turn: Turn,
      call: { readonly callID: string; readonly abort: AbortSignal },
    ) => ToolContext & { readonly callID: string }
    /** The work between the plug-ins' two hooks, which may change the arguments and the result in place. */
    readonly hooked: <Args, Result extends object, E, R>(
      call: CallID,
      args: Args,
      work: (args: Args) => Effect.Effect<Result, E, R>,
    ) => Effect.Effect<Result, E, R>
  }
>()("@kestrune/ToolRun") {}
