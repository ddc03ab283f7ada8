import { Context, Schema } from "effect"
import type { Effect } from "effect"
import type { QuestionID } from "../../contract/identifier.ts"
import type { QuestionAnswer, QuestionRequest } from "../../contract/question.ts"
import { unbound } from "../runtime/node.ts"

export class QuestionRejectedError extends Schema.TaggedError<QuestionRejectedError>()("QuestionRejectedError", {}) {
  override get message() {
    return "The user dismissed this question"
  }
}

export class QuestionNotFoundError extends Schema.TaggedError<QuestionNotFoundError>()("Question.NotFoundError", {
  requestID: Schema.String,
}) {}

/** Lets an agent ask the user. */
export class Question extends Context.Service<
  Question,
  {
    /** The answers, one for each question. */
    readonly ask: (
      input: Omit<QuestionRequest, "id">,
    ) => Effect.Effect<ReadonlyArray<QuestionAnswer>, QuestionRejectedError>
    readonly reply: (input: {
      readonly requestID: QuestionID
      readonly answers: ReadonlyArray<QuestionAnswer>
    }) => Effect.Effect<void, QuestionNotFoundError>
    readonly reject: (requestID: QuestionID) => Effect.Effect<void, QuestionNotFoundError>
    /** The instance's requests that wait for an answer. */
    readonly list: () => Effect.Effect<ReadonlyArray<QuestionRequest>>
  }
>()("@kestrune/Question") {}

export const questionNode = unbound(Question, "global")
