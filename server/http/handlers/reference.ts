import { Effect } from "effect"
import { Reference } from "../../runtime/project/reference.ts"
import type { Handlers } from "../handler.ts"
import { inLocation, located } from "../located.ts"

export const referenceHandlers = {
  "v2.reference.list": Effect.fn("ReferenceHttpApi.list")(function* () {
    return yield* located(yield* (yield* Reference).list())
  }, inLocation),
} satisfies Handlers
