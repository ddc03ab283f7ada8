// The tools of the first generation: which there are, and which of them a turn has.
import { Context } from "effect"
import type { Effect } from "effect"
import type { Agent } from "../../contract/agent.ts"
import type { Definition, Tool } from "./tool.ts"

export interface OfferedTool {
  readonly id: string
  readonly description: string
  /** JSON Schema. */
  readonly parameters: Readonly<Record<string, unknown>>
  readonly execute: Definition["execute"]
}

export class ToolRegistry extends Context.Service<
  ToolRegistry,
  {
    readonly ids: () => Effect.Effect<ReadonlyArray<string>>
    /** What the agent may use with the model. */
    readonly tools: (input: {
      readonly providerID: string
      readonly modelID: string
      readonly agent: Agent
    }) => Effect.Effect<ReadonlyArray<OfferedTool>>
    /** All tools by name, whether a turn has them or not. */
    readonly named: () => Effect.Effect<Readonly<Record<string, Tool>>>
  }
>()("@kestrune/ToolRegistry") {}
