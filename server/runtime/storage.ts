import { Context, type Effect } from "effect"
import { unbound } from "./node.ts"

/** JSON records in files, each under a path of names such as ["session_diff", sessionID]. */
export class Storage extends Context.Service<
  Storage,
  {
    /** Undefined where nothing was written. */
    readonly read: (key: ReadonlyArray<string>) => Effect.Effect<unknown>
    readonly write: (key: ReadonlyArray<string>, value: unknown) => Effect.Effect<void>
    readonly remove: (key: ReadonlyArray<string>) => Effect.Effect<void>
  }
>()("@kestrune/Storage") {}

export const storageNode = unbound(Storage, "global")
