import { Context } from "effect"
import type { Effect } from "effect"
import type { MessageID, SessionID } from "../../../contract/identifier.ts"
import { unbound } from "../../runtime/node.ts"
import type { PermissionCorrectedError, PermissionDeniedError, PermissionRejectedError } from "./permission.ts"

/** Asks the user whether a tool of the second generation may do something. */
export class PermissionV2 extends Context.Service<
  PermissionV2,
  {
    /** Succeeds when the rules or the user allow the action for every resource. "Always" grants what `save` names. */
    readonly assert: (request: {
      readonly action: string
      readonly resources: ReadonlyArray<string>
      readonly save?: ReadonlyArray<string>
      readonly metadata?: Readonly<Record<string, unknown>>
      readonly sessionID: SessionID
      readonly agent: string
      readonly source: { readonly type: "tool"; readonly messageID: MessageID; readonly callID: string }
    }) => Effect.Effect<void, PermissionDeniedError | PermissionRejectedError | PermissionCorrectedError>
  }
>()("@kestrune/v2/Permission") {}

// the service isn't built yet; a location can't have tools that ask before it is
export const permissionV2Node = unbound(PermissionV2, "location")
