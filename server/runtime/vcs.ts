import { Context, Schema } from "effect"
import type { Effect } from "effect"
import type { FileDiff } from "../../contract/file-diff.ts"

export class PatchApplyError extends Schema.TaggedError<PatchApplyError>()("PatchApplyError", {
  message: Schema.String,
  reason: Schema.Literals(["not-git", "not-clean"]),
}) {}

export class VcsError extends Schema.TaggedError<VcsError>()("VcsError", { message: Schema.String }) {}

/** Version control of the current instance. Outside git there are no branches and no changes. */
export class Vcs extends Context.Service<
  Vcs,
  {
    readonly branch: () => Effect.Effect<string | undefined>
    readonly defaultBranch: () => Effect.Effect<string | undefined>
    readonly status: () => Effect.Effect<ReadonlyArray<Omit<FileDiff, "patch">>, VcsError>
    /** "git": what isn't committed; "branch": what the branch adds to the default one, committed or not. */
    readonly diff: (
      mode: "git" | "branch",
      options?: { context?: number },
    ) => Effect.Effect<ReadonlyArray<FileDiff>, VcsError>
    /** What isn't committed, as one patch that `apply` takes. */
    readonly diffRaw: () => Effect.Effect<string, VcsError>
    readonly apply: (input: { patch: string }) => Effect.Effect<{ readonly applied: boolean }, PatchApplyError>
  }
>()("@kestrune/Vcs") {}
