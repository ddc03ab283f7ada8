// Keeps what the model sees of an output within limits. The whole of it goes to a file, which tools may read.
import { Context, Effect } from "effect"
import type { Agent } from "../../contract/agent.ts"

export interface Limits {
  readonly maxLines: number
  readonly maxBytes: number
}

export interface Truncated {
  readonly content: string
  readonly truncated: boolean
  /** Where the whole text lies, when something is missing here. */
  readonly outputPath?: string
}

export class Truncate extends Context.Service<
  Truncate,
  {
    readonly limits: () => Effect.Effect<Limits>
    /** The agent decides how the notice advises to read the rest. */
    readonly output: (
      text: string,
      options?: Partial<Limits> & {
        /** Which end stays. The default is "head". */ readonly direction?: "head" | "tail"
      },
      agent?: Agent,
    ) => Effect.Effect<Truncated>
    /** Answers with the new file's path. */
    readonly write: (text: string) => Effect.Effect<string>
    /** Removes files that are a week old. */
    readonly cleanup: () => Effect.Effect<void>
  }
>()("@kestrune/Truncate") {}
