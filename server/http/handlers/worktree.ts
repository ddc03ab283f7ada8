import { Effect } from "effect"
import { requireInstance } from "../../runtime/project/instance.ts"
import { Project } from "../../runtime/project/project.ts"
import { Worktree } from "../../workspace/worktree.ts"
import type { Handlers } from "../handler.ts"

export const worktreeHandlers = {
  "worktree.list": Effect.fn("ExperimentalHttpApi.worktree")(function* () {
    return yield* (yield* Project).sandboxes((yield* requireInstance).project.id)
  }),
  "worktree.create": Effect.fn("ExperimentalHttpApi.worktreeCreate")(function* ({ worktree }) {
    return yield* (yield* Worktree).create(worktree)
  }),
  "worktree.remove": Effect.fn("ExperimentalHttpApi.worktreeRemove")(function* ({ worktree }) {
    return yield* (yield* Worktree).remove(worktree)
  }),
  "worktree.reset": Effect.fn("ExperimentalHttpApi.worktreeReset")(function* ({ worktree }) {
    return yield* (yield* Worktree).reset(worktree)
  }),
} satisfies Handlers
