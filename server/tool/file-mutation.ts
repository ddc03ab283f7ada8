// The one way in which tools change files.
import { Context, Schema } from "effect"
import type { Effect, PlatformError } from "effect"

export interface MutationTarget {
  /** The real path: absolute, links resolved. */
  readonly canonical: string
  /** The file's name in permission requests and results. */
  readonly resource: string
}

export interface Mutation {
  readonly operation: "write" | "remove"
  readonly target: string
  readonly resource: string
  readonly existed: boolean
}

/** Somebody else has changed the file since it was read. */
export class StaleContentError extends Schema.TaggedError<StaleContentError>()("FileMutation.StaleContentError", {
  path: Schema.String,
}) {}
/** Somebody else has made the file. */
export class TargetExistsError extends Schema.TaggedError<TargetExistsError>()("FileMutation.TargetExistsError", {
  path: Schema.String,
}) {}

type Change<Input, E = never> = (
  input: { readonly target: MutationTarget } & Input,
) => Effect.Effect<Mutation, E | PlatformError.PlatformError>

/**
 * Each operation has its file to itself, is done wholly or not at all, and can't be interrupted half-way. A file keeps
 * its mode; whoever reads it meanwhile sees the old content or the new one.
 */
export class FileMutation extends Context.Service<
  FileMutation,
  {
    /**
     * Nobody else in this process changes the files while the task runs: for whoever reads, asks the user and then
     * writes. The task's own operations on them don't wait. Takes any absolute paths, and locks the files that they
     * lead to, in an order in which two tasks never wait for each other. Waiting can be interrupted.
     */
    readonly locked: (paths: ReadonlyArray<string>) => <A, E, R>(task: Effect.Effect<A, E, R>) => Effect.Effect<A, E, R>
    /** Makes missing directories. */
    readonly write: Change<{ readonly content: string | Uint8Array }>
    /** The same; a UTF-8 mark at the start of the file stays. */
    readonly writeTextPreservingBom: Change<{ readonly content: string }>
    /** Only where nothing is. Makes missing directories. */
    readonly create: Change<{ readonly content: string | Uint8Array }, TargetExistsError>
    /** Only when the file still holds exactly `expected`. */
    readonly writeIfUnchanged: Change<
      { readonly expected: Uint8Array; readonly content: string | Uint8Array },
      StaleContentError
    >
    /** Succeeds for a missing file, too. */
    readonly remove: Change<unknown>
  }
>()("@kestrune/v2/FileMutation") {}
