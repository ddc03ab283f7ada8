import { Context, Deferred, Effect, Layer, Schema } from "effect"
import { QuestionID } from "../../../contract/identifier.ts"
import { QuestionV2Asked, QuestionV2Rejected, QuestionV2Replied } from "../../../contract/question-v2.ts"
import type { QuestionV2Request } from "../../../contract/question-v2.ts"
import type { QuestionAnswer } from "../../../contract/question.ts"
import { makeLocationNode } from "../../runtime/node.ts"
import { Location, locationNode } from "../../runtime/project/instance.ts"
import { Event, eventNode } from "../../runtime/store/event.ts"
import { makeQuestionTable } from "./question-table.ts"

export class RejectedError extends Schema.TaggedError<RejectedError>()("QuestionV2.RejectedError", {}) {
  override get message() {
    return "The user dismissed this question"
  }
}

export class NotFoundError extends Schema.TaggedError<NotFoundError>()("QuestionV2.NotFoundError", {
  requestID: Schema.String,
}) {}

/** Lets an agent of the second generation ask the user. */
export class QuestionV2 extends Context.Service<
  QuestionV2,
  {
    readonly ask: (input: Omit<QuestionV2Request, "id">) => Effect.Effect<ReadonlyArray<QuestionAnswer>, RejectedError>
    readonly reply: (input: {
      readonly requestID: QuestionID
      readonly answers: ReadonlyArray<QuestionAnswer>
    }) => Effect.Effect<void, NotFoundError>
    readonly reject: (requestID: QuestionID) => Effect.Effect<void, NotFoundError>
    /** In the order in which they were asked. */
    readonly list: () => Effect.Effect<ReadonlyArray<QuestionV2Request>>
  }
>()("@kestrune/v2/Question") {}

const layer = Layer.effect(
  QuestionV2,
  Effect.gen(function* () {
    const events = yield* Event
    const { vcs: _, ...location } = yield* Location
    const table = yield* makeQuestionTable(() => new RejectedError())
    const take = Effect.fnUntraced(function* (requestID: QuestionID) {
      return table.take(requestID) ?? (yield* new NotFoundError({ requestID }))
    })

    return QuestionV2.of({
      ask: Effect.fn("QuestionV2.ask")(function* (input) {
        const info = { id: QuestionID.ascending(), ...input }
        const withdrawn = events.publish(
          QuestionV2Rejected,
          { sessionID: info.sessionID, requestID: info.id },
          { location },
        )
        return yield* table.ask(info, events.publish(QuestionV2Asked, info, { location }), withdrawn)
      }),

      reply: Effect.fn("QuestionV2.reply")(function* ({ requestID, answers }) {
        const { info, done } = yield* take(requestID)
        const replied = { sessionID: info.sessionID, requestID, answers: structuredClone(answers) }
        yield* events.publish(QuestionV2Replied, replied, { location })
        yield* Deferred.succeed(done, answers)
      }, Effect.uninterruptible),

      reject: Effect.fn("QuestionV2.reject")(function* (requestID) {
        const { info, done } = yield* take(requestID)
        yield* events.publish(QuestionV2Rejected, { sessionID: info.sessionID, requestID }, { location })
        yield* Deferred.fail(done, new RejectedError())
      }, Effect.uninterruptible),
      list: Effect.fn("QuestionV2.list")(() => Effect.sync(table.list)),
    })
  }),
)

export const questionV2Node = makeLocationNode({
  service: QuestionV2,
  implementation: layer,
  dependencies: [locationNode, eventNode],
})
