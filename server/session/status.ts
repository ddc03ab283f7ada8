import { Context } from "effect"
import type { Effect } from "effect"
import type { SessionID } from "../../contract/identifier.ts"
import type { SessionStatus as Status } from "../../contract/session.ts"
import { unbound } from "../runtime/node.ts"

/** What each session of the instance is doing. */
export class SessionStatus extends Context.Service<
  SessionStatus,
  {
    /** Publishes it, and the end of a turn when the session was at work before. */
    readonly set: (sessionID: SessionID, status: Status) => Effect.Effect<void>
    readonly get: (sessionID: SessionID) => Effect.Effect<Status>
    /** Sessions that aren't in here are idle. */
    readonly list: () => Effect.Effect<Readonly<Record<SessionID, Status>>>
  }
>()("@kestrune/SessionStatus") {}

export const sessionStatusNode = unbound(SessionStatus, "global")
