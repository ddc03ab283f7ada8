// The questions of the second generation: the same fields as the first's, under names of their own.
import { Schema } from "effect"
import { define, inventory } from "./event.ts"
import { QuestionID, SessionID } from "./identifier.ts"
import { QuestionInfo, QuestionOption, QuestionPrompt, QuestionTool } from "./question.ts"

const Option = Schema.Struct(QuestionOption.fields).annotate({ identifier: "QuestionV2.Option" })
const options = Schema.Array(Option).annotate({ description: "Available choices" })

export const QuestionV2Prompt = Schema.Struct({ ...QuestionPrompt.fields, options }).annotate({
  identifier: "QuestionV2.Prompt",
})
const QuestionV2Info = Schema.Struct({ ...QuestionInfo.fields, options }).annotate({
  identifier: "QuestionV2.Info",
})
export const QuestionV2Answer = Schema.Array(Schema.String).annotate({ identifier: "QuestionV2.Answer" })

export const QuestionV2Request = Schema.Struct({
  id: QuestionID,
  sessionID: SessionID,
  questions: Schema.Array(QuestionV2Info).annotate({ description: "Questions to ask" }),
  tool: Schema.optional(Schema.Struct(QuestionTool.fields).annotate({ identifier: "QuestionV2.Tool" })),
}).annotate({ identifier: "QuestionV2.Request" })
export type QuestionV2Request = typeof QuestionV2Request.Type

export const QuestionV2Reply = Schema.Struct({
  answers: Schema.Array(QuestionV2Answer).annotate({
    description: "User answers in order of questions (each answer is an array of selected labels)",
  }),
}).annotate({ identifier: "QuestionV2.Reply" })

export const QuestionV2Asked = define({ type: "question.v2.asked", schema: QuestionV2Request.fields })
export const QuestionV2Replied = define({
  type: "question.v2.replied",
  schema: { sessionID: SessionID, requestID: QuestionID, answers: Schema.Array(QuestionV2Answer) },
})
export const QuestionV2Rejected = define({
  type: "question.v2.rejected",
  schema: { sessionID: SessionID, requestID: QuestionID },
})
export const questionV2Events = inventory(QuestionV2Asked, QuestionV2Replied, QuestionV2Rejected)
