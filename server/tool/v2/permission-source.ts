// Between the tools of the second generation and the permission service.
import type { PermissionV2 } from "../../session/asking/permission-v2.ts"
import { blockKinds } from "../../session/asking/permission.ts"
import { ToolFailure } from "../../llm/tool.ts"
import { errorMessage } from "../../runtime/error.ts"
import type { ToolContextV2 } from "./tool-v2.ts"
import type { ToolContext } from "../tool.ts"

/** Asks in the first generation's words, for work that both have in common. */
export const askWith =
  (permission: PermissionV2["Service"], context: ToolContextV2): ToolContext["ask"] =>
  ({ permission: action, patterns: resources, always: save, metadata }) => {
    const { sessionID, agent, assistantMessageID: messageID, toolCallID: callID } = context
    const source = { type: "tool", messageID, callID } as const
    return permission.assert({ action, resources, save, metadata, sessionID, agent, source })
  }

/** What went wrong, in the tool's words; `refused` when the user or a rule didn't allow it. */
export const failWith =
  (refused: string) =>
  (error: { readonly _tag: string }): ToolFailure =>
    new ToolFailure({ message: error._tag in blockKinds ? refused : errorMessage(error) })

/** Rules of the second generation know files by their way from the location's directory. */
export const namedFrom = ({ directory }: { readonly directory: string }) => ({ directory, worktree: directory })
