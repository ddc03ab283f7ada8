// The snapshots around the steps of one run. The end of one step is the start of the next.
import { Deferred, Effect, Fiber, Record } from "effect"
import type { Scope } from "effect"
import type { AssistantMessage, StepFinishPart, StepStartPart } from "../../../contract/message.ts"
import type { ModelTool, ModelTools } from "../../llm/input.ts"
import type { Snapshot } from "../../runtime/git/snapshot.ts"
import type { Session } from "../session.ts"
import { settings } from "../settings.ts"
import { partOf } from "../records.ts"

export interface StepFrame {
  /** Takes the first snapshot of the run in the background. */
  readonly prepare: Effect.Effect<void>
  /** Whatever may change files waits for this. Gives the snapshot before it. */
  readonly enter: Effect.Effect<string | undefined>
  /** Nothing when there are no snapshots. A step that nobody entered ends as it began, and waits for none. */
  readonly leave: Effect.Effect<
    { readonly start: string; readonly end: string; readonly files: ReadonlyArray<string> } | undefined
  >
}

/** Gives each step its frame. Snapshots are taken in the scope: a stop doesn't waste a first one that takes long. */
export const makeStepFrames = (snapshots: Snapshot["Service"], scope: Scope.Scope): (() => StepFrame) => {
  let taking: Fiber.Fiber<unknown> | undefined
  let current: string | undefined
  const take = Effect.map(snapshots.track(), (hash) => (current = hash))
  const needed = Deferred.makeUnsafe<void>()
  const due = Effect.timeoutOption(Deferred.await(needed), settings.snapshotDelay)
  const begin = Effect.gen(function* () {
    return (taking ??= yield* Effect.forkIn(Effect.andThen(due, take), scope))
  })

  return () => {
    let entered = false
    return {
      prepare: Effect.asVoid(begin),
      enter: Effect.gen(function* () {
        yield* Deferred.succeed(needed, undefined)
        yield* Fiber.await(yield* begin)
        entered = true
        return current
      }),
      leave: Effect.gen(function* () {
        const start = current
        if (!start || !entered) return start ? { start, end: start, files: [] } : undefined
        // without an end this step's changes count with the next one's
        const end = (yield* snapshots.track()) ?? start
        current = end
        return { start, end, files: end === start ? [] : (yield* snapshots.patch(start, end)).files }
      }),
    }
  }
}

/** The tools, each waiting for the snapshot before its call. */
export const withinFrame = Effect.fnUntraced(function* (frame: StepFrame, tools: ModelTools) {
  const runPromise = Effect.runPromiseWith(yield* Effect.context<never>())
  return Record.map(tools, (tool): ModelTool => ({
    ...tool,
    execute: async (args, call) => {
      await runPromise(frame.enter)
      call.abortSignal?.throwIfAborted()
      return tool.execute(args, call)
    },
  }))
})

/** Writes the step's snapshots into its parts, and its patch. A step that broke off gets the parts that it lacks. */
export const closeFrame = Effect.fnUntraced(function* (
  sessions: Session["Service"],
  frame: StepFrame,
  step: {
    readonly message: AssistantMessage
    readonly stepStart: StepStartPart | undefined
    readonly stepFinish?: StepFinishPart | undefined
  },
) {
  const { message, stepStart, stepFinish } = step
  const found = yield* frame.leave
  if (!found || (!stepStart && !found.files.length)) return
  const ids = () => partOf(message)
  yield* sessions.updatePart({ ...(stepStart ?? { ...ids(), type: "step-start" }), snapshot: found.start })
  yield* sessions.updatePart({
    ...(stepFinish ?? {
      ...ids(),
      type: "step-finish",
      reason: message.finish ?? "error",
      cost: 0,
      tokens: message.tokens,
    }),
    snapshot: found.end,
  })
  if (found.files.length) yield* sessions.updatePart({ ...ids(), type: "patch", hash: found.start, files: found.files })
})
