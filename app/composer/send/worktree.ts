// The worktrees that this page has asked for, and whether one can work in them yet.
import { ScopedKey, type ServerScope } from "../../storage/keys.ts"

export type WorktreeOutcome = { readonly status: "ready" } | { readonly status: "failed"; readonly message: string }

const entries = new Map<string, WorktreeOutcome | { readonly status: "pending" }>()
const waiters = new Map<string, PromiseWithResolvers<WorktreeOutcome>>()

const keyOf = (scope: ServerScope, directory: string) => ScopedKey.from(scope, directory.replace(/[\\/]+$/, ""))

const settle = (key: string, outcome: WorktreeOutcome) => {
  entries.set(key, outcome)
  waiters.get(key)?.resolve(outcome)
  waiters.delete(key)
}

export const Worktree = {
  get: (scope: ServerScope, directory: string) => entries.get(keyOf(scope, directory)),
  /** One that has finished stays finished. */
  pending(scope: ServerScope, directory: string) {
    if (!Worktree.get(scope, directory)) entries.set(keyOf(scope, directory), { status: "pending" })
  },
  ready: (scope: ServerScope, directory: string) => settle(keyOf(scope, directory), { status: "ready" }),
  failed: (scope: ServerScope, directory: string, message: string) =>
    settle(keyOf(scope, directory), { status: "failed", message }),
  /** Never rejects, and has no time limit. */
  wait(scope: ServerScope, directory: string): Promise<WorktreeOutcome> {
    const key = keyOf(scope, directory)
    const entry = entries.get(key)
    if (entry && entry.status !== "pending") return Promise.resolve(entry)
    if (!waiters.has(key)) waiters.set(key, Promise.withResolvers())
    return waiters.get(key)!.promise
  },
}
