import { Context, Schema } from "effect"
import type { Effect } from "effect"

export interface Repository {
  /** The root of the work tree. */
  readonly worktree: string
  readonly gitDirectory: string
  /** Where objects and configuration lie: for a linked worktree the main repository's git directory. */
  readonly commonDirectory: string
}

export class OperationError extends Schema.TaggedError<OperationError>()("OperationError", {
  operation: Schema.String,
  directory: Schema.String,
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect()),
}) {}

export class PatchError extends Schema.TaggedError<PatchError>()("PatchError", {
  operation: Schema.Literals(["capture", "apply", "discard"]),
  directory: Schema.String,
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect()),
}) {}

export interface GitResult {
  readonly exitCode: number
  readonly stdout: string
  readonly stderr: string
}

export interface Worktree {
  readonly directory: string
  readonly kind: "main" | "linked"
}

/** Runs git. What it prints never depends on the user's settings. */
export class Git extends Context.Service<
  Git,
  {
    /** The repository that contains the directory. */
    readonly discover: (directory: string) => Effect.Effect<Repository | undefined>
    readonly remoteUrl: (repository: Repository) => Effect.Effect<string | undefined>
    readonly rootCommits: (repository: Repository) => Effect.Effect<ReadonlyArray<string>>
    /** `ref` is what to reset to, such as origin/main; `name` is the branch. */
    readonly defaultBranch: (worktree: string) => Effect.Effect<{ ref: string; name: string } | undefined>

    readonly createWorktree: (input: {
      repository: Repository
      directory: string
    }) => Effect.Effect<void, OperationError>
    readonly removeWorktree: (input: {
      repository: Repository
      directory: string
      force: boolean
    }) => Effect.Effect<void, OperationError>
    readonly listWorktrees: (repository: Repository) => Effect.Effect<ReadonlyArray<Worktree>, OperationError>

    /** The uncommitted changes under the path, new files included, as one patch. Empty when there are none. */
    readonly captureChanges: (input: { repository: Repository; path: string }) => Effect.Effect<string, PatchError>
    readonly applyChanges: (input: {
      repository: Repository
      path: string
      changes: string
    }) => Effect.Effect<void, PatchError>
    /** Takes the uncommitted changes under the path back and deletes new files; the index stays as it is. */
    readonly discardChanges: (input: {
      repository: Repository
      path: string
      index: "preserve"
      untracked: "remove"
    }) => Effect.Effect<void, PatchError>

    /** A private repository that records the work tree's files; it reads the seed's objects without copying them. */
    readonly createStorage: (input: {
      worktree: string
      gitDirectory: string
      seed?: Repository
    }) => Effect.Effect<Repository, OperationError>
    /** Brings the index up to the files under `scope`. One at a time for each storage. */
    readonly refreshStorage: (input: {
      repository: Repository
      scope: string
      /** Its ignore rules apply as well. */
      ignores?: Repository
      maximumUntrackedFileBytes?: number
    }) => Effect.Effect<{ readonly skipped: ReadonlyArray<string> }, OperationError>

    /** Any exit code is a result. */
    readonly run: (
      repository: Repository,
      args: ReadonlyArray<string>,
      options: { operation: string; stdin?: string; cwd?: string },
    ) => Effect.Effect<GitResult, OperationError>
  }
>()("@kestrune/Git") {}
