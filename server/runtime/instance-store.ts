import { Context, Schema } from "effect"
import type { Effect } from "effect"
import type { Project } from "../../contract/project.ts"
import type { InstanceContext } from "./instance.ts"

export interface LoadInput {
  readonly directory: string
  /** With both of these the project isn't looked up. */
  readonly worktree?: string
  readonly project?: Project
}

/** An instance could not be started. */
export class InstanceError extends Schema.TaggedError<InstanceError>()("InstanceError", {
  directory: Schema.String,
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect()),
}) {}

/** What an instance needs to have running, in this order. Run inside the instance; a failure makes it unusable. */
export class InstanceBootstrap extends Context.Service<
  InstanceBootstrap,
  { readonly run: Effect.Effect<void, unknown> }
>()("@kestrune/InstanceBootstrap") {}

/**
 * One booted instance for each project directory. Whatever lets an instance go waits until no turn holds it, so a
 * caller with somebody waiting for an answer does that in the background. Only the server's own end does not wait.
 */
export class InstanceStore extends Context.Service<
  InstanceStore,
  {
    readonly load: (input: LoadInput) => Effect.Effect<InstanceContext, InstanceError>
    readonly reload: (input: LoadInput) => Effect.Effect<InstanceContext, InstanceError>
    readonly dispose: (instance: InstanceContext) => Effect.Effect<void>
    readonly disposeDirectory: (directory: string) => Effect.Effect<void>
    readonly disposeAll: () => Effect.Effect<void>
    /** Runs the task with the directory's instance as the current one. */
    readonly provide: <A, E, R>(
      input: LoadInput,
      task: Effect.Effect<A, E, R>,
    ) => Effect.Effect<A, E | InstanceError, R>
    /** For a turn: while the task runs, the current instance stays. */
    readonly holdInstance: <A, E, R>(task: Effect.Effect<A, E, R>) => Effect.Effect<A, E | InstanceError, R>
    /** Lets the instance go once the current request has its answer. */
    readonly markInstanceForDisposal: (instance: InstanceContext) => Effect.Effect<void>
    /** Boots the instance anew, with these values, once the current request has its answer. */
    readonly markInstanceForReload: (instance: InstanceContext, next: LoadInput) => Effect.Effect<void>
  }
>()("@kestrune/InstanceStore") {}

/**
 * The marks of the current request. The HTTP server gives each request an empty list and, when the answer is sent,
 * runs what stands in it, in the background. Without a list a mark acts at once.
 */
export const AfterAnswer = Context.Reference<Array<Effect.Effect<void>> | undefined>("@kestrune/AfterAnswer", {
  defaultValue: () => undefined,
})
