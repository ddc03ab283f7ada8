import { Schema } from "effect"
import { PermissionNotFoundError, QuestionNotFoundError } from "../errors.ts"
import { PermissionID, QuestionID, SessionID } from "../identifier.ts"
import { done, text, type Descriptions } from "../operation.ts"
import { PermissionReply, PermissionReplyBody, PermissionRequest } from "../permission.ts"
import { QuestionReply, QuestionRequest } from "../question.ts"

export const askingOperations = {
  "permission.respond": {
    request: { sessionID: SessionID, permissionID: PermissionID, response: PermissionReply, message: text },
    answer: done,
    errors: [PermissionNotFoundError],
    success: "Permission processed successfully",
    summary: "Respond to a session's permission request",
  },
  "permission.list": {
    answer: Schema.Array(PermissionRequest),
    success: "List of pending permissions",
    summary: "List pending permissions",
    description: "Get all pending permission requests across all sessions.",
  },
  "permission.reply": {
    request: { requestID: PermissionID, ...PermissionReplyBody.fields },
    answer: done,
    errors: [PermissionNotFoundError],
    success: "Permission processed successfully",
    summary: "Respond to permission request",
    description: "Approve or deny a permission request from the AI assistant.",
  },
  "question.list": {
    answer: Schema.Array(QuestionRequest),
    success: "List of pending questions",
    summary: "List pending questions",
  },
  "question.reply": {
    request: { requestID: QuestionID, ...QuestionReply.fields },
    answer: done,
    errors: [QuestionNotFoundError],
    success: "Question answered successfully",
    summary: "Answer question request",
  },
  "question.reject": {
    request: { requestID: QuestionID },
    answer: done,
    errors: [QuestionNotFoundError],
    success: "Question rejected successfully",
    summary: "Reject question request",
  },
} as const satisfies Descriptions
