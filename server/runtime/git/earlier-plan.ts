// What earlier versions have stored of git's index: turns of theirs can still be undone, and undos redone.
import { readFile } from "node:fs/promises"
import { join } from "node:path"
import { Effect } from "effect"
import type { Change } from "./change-log.ts"
import { objectOf } from "./git-objects.ts"
import type { FileState } from "./git-objects.ts"
import { conflictMarks } from "./merge-out.ts"
import { isWithin } from "./runs.ts"
import type { Run } from "./runs.ts"
import type { SnapshotStore } from "./snapshot-store.ts"
import { isOpen, readStored, stagedAs } from "./staging.ts"
import type { Restaging, Staging } from "./staging.ts"

interface IndexChange {
  readonly file: string
  readonly head?: string
  readonly before?: string
  readonly after?: string
}
type Entries = Readonly<Record<string, ReadonlyArray<string>>>
export interface EarlierPlan {
  readonly taken: {
    readonly staged: Entries
    readonly conflicts: Entries
    readonly merge?: { readonly notes: Readonly<Record<string, string>> }
    readonly index?: ReadonlyArray<IndexChange>
  }
}

/** Between what the index held of the files. */
const between = (changes: ReadonlyArray<IndexChange>) => {
  const sideOf = (side: "before" | "after"): Staging =>
    Object.fromEntries(
      changes.flatMap(({ file, head = "", [side]: state }) => {
        const staged = stagedAs(head, state ? [`${state} 0`] : [])
        return staged === undefined ? [] : [[file, staged]]
      }),
    )
  return { before: sideOf("before"), after: sideOf("after") }
}

/** What the runs have done to the index alone, in their order. */
export const earlierSteps = Effect.fnUntraced(function* (store: SnapshotStore, runs: ReadonlyArray<Run>) {
  const log = join(store.gitDirectory, "index-log")
  const text = yield* Effect.promise(() => readFile(log, "utf8").catch(() => ""))
  const ids = text.split("\n").flatMap((line) => {
    const [time, session, id] = line.split(" ")
    const own = runs.filter(({ sessionID }) => sessionID === session)
    return id && isWithin(own, Number(time)) ? [id] : []
  })
  const stored = yield* readStored(store, ids)
  return ids.flatMap((id) => (stored.has(id) ? [between(stored.get(id) as ReadonlyArray<IndexChange>)] : []))
})

/** The merge that a turn has begun without telling of it, when a file that is still in conflict goes back to before that. */
export const untoldMerge = Effect.fnUntraced(function* (
  store: SnapshotStore,
  now: Staging,
  moves: ReadonlyArray<Change>,
  told: ReadonlyArray<Restaging>,
) {
  const isTold = (file: string) => told.some(({ before, after }) => before[file] !== after[file])
  const open = moves.filter(({ file }) => isOpen(now[file]) && !isTold(file))
  const ids = open.flatMap(({ before, after }) => [before, after].flatMap((state) => (state ? [objectOf(state)] : [])))
  const contents = ids.length ? yield* store.readContents(ids) : new Map<string, Uint8Array>()
  const hasMarks = (state: FileState) =>
    conflictMarks.test(Buffer.from(contents.get(objectOf(state ?? "")) ?? "").toString("latin1"))
  return open.some(({ before, after }) => hasMarks(before) && !hasMarks(after)) ? [{ before: {}, after: now }] : []
})

/**
 * It doesn't tell with which commit it has compared: `headOf` says what the present one has of a file. One that somebody has
 * changed since stays unstaged, and with it a merge.
 */
export const readEarlierPlan = (
  { taken }: EarlierPlan,
  headOf: (file: string) => string,
  changed: ReadonlySet<string>,
) => {
  const held = Object.entries({ ...taken.staged, ...taken.conflicts })
  const staged = held.flatMap(([file, sides]) => {
    const staged = changed.has(file) ? undefined : stagedAs(headOf(file), sides)
    return staged === undefined ? [] : [[file, staged] as const]
  })
  const notes = held.some(([file]) => changed.has(file)) ? {} : (taken.merge?.notes ?? {})
  const marks = Object.entries(notes).flatMap(([name, text]) => (text ? [[`.git/${name}`, text] as const] : []))
  const { before, after } = between(taken.index ?? [])
  return { before: { ...before, ...Object.fromEntries([...staged, ...marks]) }, after }
}
