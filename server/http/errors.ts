// What a client gets to see of a failure: a status, and a body that names the failure by `_tag` or by `name`.
import { Cause, Data, Effect } from "effect"
import { randomUUID } from "node:crypto"
import { diskTrouble } from "../runtime/system/disk-trouble.ts"

export interface ErrorAnswer {
  readonly status: number
  readonly body?: object
}

const tagged = (status: number, _tag: string, fields: object): ErrorAnswer => ({
  status,
  body: { _tag, ...fields },
})
const named = (status: number, name: string, data: object): ErrorAnswer => ({ status, body: { name, data } })

/** The request names something that doesn't exist, or says it wrongly. */
export class RequestError extends Data.TaggedError("RequestError")<{ readonly answer: ErrorAnswer }> {}
export type RequestPart = "Params" | "Query" | "Body" | "Payload"
export const badRequest = (kind: RequestPart, message: string) =>
  new RequestError({ answer: named(400, "BadRequest", { message, kind }) })
export const notFound = (message: string) => new RequestError({ answer: named(404, "NotFoundError", { message }) })
export const invalidRequest = (message: string, place: { readonly kind?: string; readonly field?: string } = {}) =>
  new RequestError({ answer: tagged(400, "InvalidRequestError", { message, ...place }) })
export const forbidden = (message: string, tag = "ForbiddenError") =>
  new RequestError({ answer: tagged(403, tag, { message }) })
export const tooLarge = (message: string) =>
  new RequestError({ answer: tagged(413, "PayloadTooLargeError", { message }) })
export const unavailable = (message: string) =>
  new RequestError({ answer: tagged(503, "ServiceUnavailableError", { message }) })
export const emptyAnswer = (status: number) => new RequestError({ answer: { status } })
export const notBuilt = (operation: string) =>
  new RequestError({ answer: named(501, "NotBuiltError", { message: `Not built yet: ${operation}` }) })

// Failures of the services that a client may see, by their tags. Whatever stands nowhere here is a fault of ours.
const answers: Readonly<Record<string, (error: any) => ErrorAnswer | undefined>> = {
  RequestError: ({ answer }) => answer,
  SessionNotFoundError: ({ sessionID, message }) => ({
    status: 404,
    // in both forms: some clients look for the name, others for the tag
    body: { name: "NotFoundError", data: { message }, _tag: "SessionNotFoundError", sessionID, message },
  }),
  SessionBusyError: ({ sessionID }) =>
    tagged(409, "SessionBusyError", { sessionID, message: `Session is busy: ${sessionID}` }),
  SessionGenerationError: ({ sessionID, message }) => tagged(409, "ConflictError", { sessionID, message }),
  "SessionInput.LifecycleConflict": ({ id }) =>
    tagged(409, "ConflictError", { message: `The identifier belongs to another message: ${id}` }),
  "Session.MessageNotFoundError": ({ sessionID, messageID }) =>
    tagged(404, "MessageNotFoundError", { sessionID, messageID, message: `Message not found: ${messageID}` }),
  "SessionRunner.TurnError": ({ message }) => tagged(400, "InvalidRequestError", { message }),
  "MoveSession.DestinationProjectMismatchError": () =>
    named(400, "MoveSessionError", { message: "Destination directory belongs to another project" }),
  "MoveSession.ApplyChangesError": () =>
    named(400, "MoveSessionError", {
      message:
        "Unable to apply your changes in the destination directory. The files may conflict with existing changes.",
    }),
  "MoveSession.CaptureChangesError": ({ message }) => named(400, "MoveSessionError", { message }),
  "MoveSession.ResetSourceChangesError": ({ message }) => named(400, "MoveSessionError", { message }),
  "PermissionV2.NotFoundError": (error) => answers["Permission.NotFoundError"]!(error),
  "QuestionV2.NotFoundError": (error) => answers["Question.NotFoundError"]!(error),
  InvalidCursorError: ({ message }) => tagged(400, "InvalidCursorError", { message }),
  "Permission.NotFoundError": ({ requestID }) =>
    tagged(404, "PermissionNotFoundError", { requestID, message: `Permission request not found: ${requestID}` }),
  "Question.NotFoundError": ({ requestID }) =>
    tagged(404, "QuestionNotFoundError", { requestID, message: `Question request not found: ${requestID}` }),
  "Project.NotFoundError": ({ projectID }) =>
    tagged(404, "ProjectNotFoundError", { projectID, message: `Project not found: ${projectID}` }),
  "MCP.NotFoundError": ({ name }) =>
    tagged(404, "McpServerNotFoundError", { name, message: `MCP server not found: ${name}` }),
  "MCP.SignInError": ({ message }) => tagged(500, "UnknownError", { message }),
  "Pty.NotFoundError": ({ ptyID }) =>
    tagged(404, "PtyNotFoundError", { ptyID, message: `PTY session not found: ${ptyID}` }),
  "Pty.StartError": ({ message }) => tagged(400, "InvalidRequestError", { message }),
  ProjectError: ({ message }) => tagged(400, "InvalidRequestError", { message }),
  PromptError: ({ cause, message }) =>
    known(cause) ?? (diskTrouble(cause) ? undefined : tagged(400, "InvalidRequestError", { message })),
  PromptStoppedError: ({ message }) => named(409, "MessageAbortedError", { message }),
  ProviderModelNotFoundError: ({ providerID, modelID, suggestions = [], reason }) =>
    named(400, "ProviderModelNotFoundError", { providerID, modelID, suggestions, ...(reason && { reason }) }),
  PatchApplyError: ({ message, reason }) => named(400, "VcsApplyError", { message, reason }),
  WorktreeError: ({ kind, message }) => named(400, kind, { message }),
  ProjectCopyError: ({ message, forceRequired }) => named(400, "ProjectCopyError", { message, forceRequired }),
  FileTooLargeError: ({ message }) => tagged(500, "UnknownError", { message }),
  SnapshotError: ({ message }) => tagged(500, "UnknownError", { message }),
  SummarizeError: ({ message }) => tagged(500, "UnknownError", { message }),
  VcsError: ({ message }) => tagged(500, "UnknownError", { message }),
  ConfigJsonError: ({ data }) => named(400, "ConfigJsonError", data),
  ConfigInvalidError: ({ data }) => named(400, "ConfigInvalidError", data),
  // an instance that can't start says why: mostly its configuration
  InstanceError: ({ cause, message }) => known(cause) ?? tagged(500, "UnknownError", { message }),
}

const signInFailures = [
  "ProviderAuthOauthMissing",
  "ProviderAuthOauthCodeMissing",
  "ProviderAuthOauthCallbackFailed",
  "ProviderAuthValidationFailed",
]
/** A sign-in fails with one of five names, whatever went wrong, and with the reason if there is one to tell. */
export const signInFailed = (cause: Cause.Cause<unknown>): Effect.Effect<never, RequestError> => {
  if (Cause.hasInterruptsOnly(cause)) return Effect.interrupt
  const { _tag = "", providerID, field, message } = Cause.squash(cause) as Partial<Record<string, string>>
  const name = signInFailures.includes(_tag) ? _tag : "BadRequest"
  const data = { ...(providerID && { providerID }), ...(field && { field }), ...(message && { message }) }
  return Effect.fail(new RequestError({ answer: named(400, name, data) }))
}

const known = (error: unknown): ErrorAnswer | undefined => {
  const tag = typeof error === "object" && error !== null && "_tag" in error ? String(error._tag) : ""
  return Object.hasOwn(answers, tag) ? answers[tag]!(error) : undefined
}

/** Every failure has an answer. One that nobody expected is logged, and the client gets the reference to it. */
export const errorAnswer = Effect.fnUntraced(function* (operation: string, cause: Cause.Cause<unknown>) {
  const answer = known(Cause.squash(cause))
  if (answer) return answer
  const ref = `err_${randomUUID().slice(0, 8)}`
  yield* Effect.logError("request failed", { ref, operation }, cause)
  const message = diskTrouble(Cause.squash(cause)) ?? "Unexpected server error. Check server logs for details."
  return tagged(500, "UnknownError", { message, ref })
})
