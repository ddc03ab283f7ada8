// One call of a model: a conversation goes out, one ordered stream of events comes back.
import type { ModelMessage } from "ai"
import { Context } from "effect"
import type { Stream } from "effect"
import type { Agent } from "../../contract/agent.ts"
import type { UserMessage } from "../../contract/message.ts"
import type { ProviderModel } from "../../contract/model.ts"
import { unbound } from "../runtime/node.ts"
import type { ModelTools } from "../session/turn.ts"
import type { LLMEvent } from "./event.ts"

export interface LLMInput {
  readonly sessionID: string
  readonly parentSessionID?: string | undefined
  readonly model: ProviderModel
  readonly agent: Agent
  /** The message that is answered. */
  readonly user: UserMessage
  /** System texts that follow the agent's own. */
  readonly system: ReadonlyArray<string>
  /** The conversation, from `toModelMessages`. */
  readonly messages: ReadonlyArray<ModelMessage>
  /** Calls run while the answer is still arriving; their results are events of the stream. */
  readonly tools: ModelTools
  readonly toolChoice?: "auto" | "required" | "none" | undefined
  /** A title or a name: a short answer without the user's choice of reasoning. */
  readonly small?: boolean | undefined
  /** How often a failed request is repeated unseen. The default is 0: who shows retries decides on them. */
  readonly retries?: number | undefined
}

export class LLM extends Context.Service<
  LLM,
  {
    /** One step of the model. Fails with whatever went wrong, as `fromError` takes it; interrupting it hangs up. */
    readonly stream: (input: LLMInput) => Stream.Stream<LLMEvent, unknown>
  }
>()("@kestrune/LLM") {}

export const llmNode = unbound(LLM, "global")
