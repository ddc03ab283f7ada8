// The descriptions are also what the model reads in the schema of the question tool.
import { Schema } from "effect"
import { define, inventory } from "./event.ts"
import { MessageID, QuestionID, SessionID } from "./identifier.ts"

const text = (description: string) => Schema.String.annotate({ description })
const flag = (description: string) => Schema.optional(Schema.Boolean.annotate({ description }))

export const QuestionOption = Schema.Struct({
  label: text("Display text (1-5 words, concise)"),
  description: text("Explanation of choice"),
}).annotate({ identifier: "QuestionOption" })
export type QuestionOption = typeof QuestionOption.Type

/** A question as the model writes it. */
export const QuestionPrompt = Schema.Struct({
  question: text("Complete question"),
  header: text("Very short label (max 30 chars)"),
  options: Schema.Array(QuestionOption).annotate({ description: "Available choices" }),
  multiple: flag("Allow selecting multiple choices"),
}).annotate({ identifier: "QuestionPrompt" })
export type QuestionPrompt = typeof QuestionPrompt.Type

export const QuestionInfo = Schema.Struct({
  ...QuestionPrompt.fields,
  custom: flag("Allow typing a custom answer (default: true)"),
}).annotate({ identifier: "QuestionInfo" })
export type QuestionInfo = typeof QuestionInfo.Type

export const QuestionTool = Schema.Struct({ messageID: MessageID, callID: Schema.String }).annotate({
  identifier: "QuestionTool",
})
export type QuestionTool = typeof QuestionTool.Type

export const QuestionRequest = Schema.Struct({
  id: QuestionID,
  sessionID: SessionID,
  questions: Schema.Array(QuestionInfo).annotate({ description: "Questions to ask" }),
  tool: Schema.optional(QuestionTool),
}).annotate({ identifier: "QuestionRequest" })
export type QuestionRequest = typeof QuestionRequest.Type

/** The selected labels, or typed text. */
export const QuestionAnswer = Schema.Array(Schema.String).annotate({ identifier: "QuestionAnswer" })
export type QuestionAnswer = typeof QuestionAnswer.Type

export const QuestionReply = Schema.Struct({
  answers: Schema.Array(QuestionAnswer).annotate({
    description: "User answers in order of questions (each answer is an array of selected labels)",
  }),
}).annotate({ identifier: "QuestionReply" })
export type QuestionReply = typeof QuestionReply.Type

export const QuestionAsked = define({ type: "question.asked", schema: QuestionRequest.fields })
export const QuestionReplied = define({
  type: "question.replied",
  schema: { sessionID: SessionID, requestID: QuestionID, answers: Schema.Array(QuestionAnswer) },
})
export const QuestionRejected = define({
  type: "question.rejected",
  schema: { sessionID: SessionID, requestID: QuestionID },
})
export const questionEvents = inventory(QuestionAsked, QuestionReplied, QuestionRejected)
