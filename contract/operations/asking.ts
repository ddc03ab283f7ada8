import { Schema } from "effect"
import { PermissionID, QuestionID, SessionID } from "../identifier.ts"
import { done, text, type Descriptions } from "../operation.ts"
import { PermissionReply, PermissionReplyBody, PermissionRequest } from "../permission.ts"
import { QuestionReply, QuestionRequest } from "../question.ts"

export const askingOperations = {
  "permission.respond": {
    request: { sessionID: SessionID, permissionID: PermissionID, response: PermissionReply, message: text },
    answer: done,
  },
  "permission.list": {
    answer: Schema.Array(PermissionRequest),
    summary: "List pending permissions",
    description: "Get all pending permission requests across all sessions.",
  },
  "permission.reply": {
    request: { requestID: PermissionID, ...PermissionReplyBody.fields },
    answer: done,
    summary: "Respond to permission request",
    description: "Approve or deny a permission request from the AI assistant.",
  },
  "question.list": { answer: Schema.Array(QuestionRequest) },
  "question.reply": { request: { requestID: QuestionID, ...QuestionReply.fields }, answer: done },
  "question.reject": { request: { requestID: QuestionID }, answer: done },
} as const satisfies Descriptions
