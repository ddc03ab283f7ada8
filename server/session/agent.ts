import { Context } from "effect"
import type { Effect } from "effect"
import type { Agent as Info } from "../../contract/agent.ts"
import { unbound } from "../runtime/node.ts"

/** The agents of the instance: ours, changed and extended by the configuration. */
export class Agent extends Context.Service<
  Agent,
  {
    readonly get: (name: string) => Effect.Effect<Info | undefined>
    readonly list: () => Effect.Effect<ReadonlyArray<Info>>
    /** The agent of a prompt that names none. */
    readonly defaultInfo: () => Effect.Effect<Info>
  }
>()("@kestrune/Agent") {}

export const agentNode = unbound(Agent, "global")
