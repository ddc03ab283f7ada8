import { Context, Schema } from "effect"
import type { Effect } from "effect"
import { PermissionRuleset } from "../../contract/permission.ts"
import type { PermissionReplyBody, PermissionRequest, SavedPermission } from "../../contract/permission.ts"
import type { PermissionID } from "../../contract/identifier.ts"
import { unbound } from "../runtime/node.ts"

export class PermissionRejectedError extends Schema.TaggedError<PermissionRejectedError>()(
  "PermissionRejectedError",
  {},
) {
  override get message() {
    return "The user rejected permission to use this specific tool call."
  }
}

export class PermissionCorrectedError extends Schema.TaggedError<PermissionCorrectedError>()(
  "PermissionCorrectedError",
  { feedback: Schema.String },
) {
  override get message() {
    return `The user rejected permission to use this specific tool call with the following feedback: ${this.feedback}`
  }
}

export class PermissionDeniedError extends Schema.TaggedError<PermissionDeniedError>()("PermissionDeniedError", {
  ruleset: PermissionRuleset,
}) {
  override get message() {
    const rules = JSON.stringify(this.ruleset)
    return `The user has specified a rule which prevents you from using this specific tool call. Here are some of the relevant rules ${rules}`
  }
}

export class PermissionNotFoundError extends Schema.TaggedError<PermissionNotFoundError>()("Permission.NotFoundError", {
  requestID: Schema.String,
}) {}

/** What a failed call means for its turn: "rejected" ends it, the others let the model read the error and go on. */
export const blockKinds: Readonly<Record<string, "rejected" | "corrected" | "denied">> = {
  PermissionRejectedError: "rejected",
  PermissionCorrectedError: "corrected",
  PermissionDeniedError: "denied",
}

/** Asks the user whether a tool call may run. */
export class Permission extends Context.Service<
  Permission,
  {
    /** Succeeds when the call may run. The rules are the agent's, then the session's. */
    readonly ask: (
      input: Omit<PermissionRequest, "id"> & { readonly id?: PermissionID; readonly ruleset: PermissionRuleset },
    ) => Effect.Effect<void, PermissionDeniedError | PermissionRejectedError | PermissionCorrectedError>
    readonly reply: (
      input: PermissionReplyBody & { readonly requestID: PermissionID },
    ) => Effect.Effect<void, PermissionNotFoundError>
    /** The instance's requests that wait for an answer. */
    readonly list: () => Effect.Effect<ReadonlyArray<PermissionRequest>>
  }
>()("@kestrune/Permission") {}

export const permissionNode = unbound(Permission, "global")

/** Answers "always" that hold for a whole project, also after a restart. */
export class PermissionSaved extends Context.Service<
  PermissionSaved,
  {
    readonly list: (input?: { readonly projectID?: string }) => Effect.Effect<ReadonlyArray<SavedPermission>>
    readonly add: (input: {
      readonly projectID: string
      readonly action: string
      readonly resources: ReadonlyArray<string>
    }) => Effect.Effect<void>
    readonly remove: (id: string) => Effect.Effect<void>
  }
>()("@kestrune/v2/PermissionSaved") {}

export const permissionSavedNode = unbound(PermissionSaved, "global")
