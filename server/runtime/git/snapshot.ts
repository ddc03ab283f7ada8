import { Array, Context, Effect, Layer, Schema } from "effect"
import { join, relative, sep } from "node:path"
import type { FileDiff } from "../../../contract/file-diff.ts"
import { Config, configNode } from "../config/config.ts"
import { errorMessage } from "../error.ts"
import { Global, globalNode } from "../global.ts"
import { makeGlobalNode } from "../node.ts"
import { requireInstance } from "../project/instance.ts"
import { largestDiff, largestSnapshotDiff, largestWholePatch, revertBatch } from "../settings.ts"
import { parseDiff, plainDiff } from "./git-diff.ts"
import { Git, gitNode } from "./git.ts"
import { putBack } from "./snapshot-restore.ts"
import type { Restoration } from "./snapshot-restore.ts"
import { openStore } from "./snapshot-store.ts"
import type { SnapshotStore } from "./snapshot-store.ts"

/** The files, by their absolute paths, that changed after a snapshot. */
export interface Patch {
  readonly hash: string
  readonly files: ReadonlyArray<string>
}

/** The files could not be put back, and none was touched. */
export class SnapshotError extends Schema.TaggedError<SnapshotError>()("SnapshotError", { message: Schema.String }) {}

/**
 * Records the files of the instance's directory without touching the project's own history. Without git, or with
 * `snapshot` false, there are no snapshots and every operation does nothing.
 */
export class Snapshot extends Context.Service<
  Snapshot,
  {
    /** Nothing when it fails, which is logged. */
    readonly track: () => Effect.Effect<string | undefined>
    /** What differs between the snapshot and a later one, or the files as they are now. */
    readonly patch: (hash: string, to?: string) => Effect.Effect<Patch>
    /** Each file goes back to the first patch that names it. Answers the snapshots around that. */
    readonly revert: (
      patches: ReadonlyArray<Patch>,
    ) => Effect.Effect<{ readonly before: string; readonly after: string } | undefined, SnapshotError>
    /** Back to the snapshot. With `since` only the files that differ between the two and haven't changed again. */
    readonly restore: (hash: string, since?: string) => Effect.Effect<void, SnapshotError>
    /** As git prints it, up to a later snapshot or the files as they are now. */
    readonly diff: (hash: string, to?: string) => Effect.Effect<string>
    readonly diffFull: (from: string, to: string) => Effect.Effect<ReadonlyArray<FileDiff>>
  }
>()("@kestrune/Snapshot") {}

const layer = Layer.effect(
  Snapshot,
  Effect.gen(function* () {
    const git = yield* Git
    const config = yield* Config
    const { data } = yield* Global

    const withStore = <A, E>(otherwise: A, task: (store: SnapshotStore) => Effect.Effect<A, E>) =>
      Effect.gen(function* () {
        const { directory, project } = yield* requireInstance
        if (!project.vcs || (yield* config.get()).snapshot === false) return otherwise
        const found = yield* git.discover(directory)
        return found ? yield* task(openStore(git, { project: found, directory, data })) : otherwise
      }).pipe(Effect.catchDefect(Effect.fail))
    /** A turn goes on without its snapshots. */
    const looking = <A, E>(otherwise: A, task: (store: SnapshotStore) => Effect.Effect<A, E>) =>
      withStore(otherwise, task).pipe(
        Effect.catch((error) =>
          Effect.as(Effect.logWarning("snapshot failed", { error: errorMessage(error) }), otherwise),
        ),
      )
    /** Once files are being put back, it is done to the end. */
    const changing = <A, E>(task: (store: SnapshotStore) => Effect.Effect<A, E>) =>
      withStore(undefined, (store) => store.locked(Effect.uninterruptible(task(store)))).pipe(
        Effect.mapError(
          (error) => new SnapshotError({ message: `The files could not be restored: ${errorMessage(error)}` }),
        ),
      )

    return Snapshot.of({
      track: Effect.fn("Snapshot.track")(() => looking(undefined, (store) => store.locked(store.track))),
      patch: Effect.fn("Snapshot.patch")((hash, to) =>
        looking<Patch, unknown>({ hash, files: [] }, (store) => patch(store, hash, to)),
      ),
      revert: Effect.fn("Snapshot.revert")((patches) => changing((store) => revert(store, patches))),
      restore: Effect.fn("Snapshot.restore")((hash, since) => changing((store) => restore(store, hash, since))),
      diff: Effect.fn("Snapshot.diff")((hash, to) => looking("", (store) => diff(store, hash, to))),
      diffFull: Effect.fn("Snapshot.diffFull")((from, to) => looking([], (store) => diffFull(store, from, to))),
    })
  }),
)

export const snapshotNode = makeGlobalNode({
  service: Snapshot,
  implementation: layer,
  dependencies: [gitNode, configNode, globalNode],
})

const patch = Effect.fnUntraced(function* (store: SnapshotStore, hash: string, to: string | undefined) {
  const end = to ?? (yield* store.locked(store.track))
  const isLeftOut = yield* store.leftOut(hash, end)
  const changes = (yield* store.changes(hash, end)).filter(({ file }) => !isLeftOut(file))
  return { hash, files: changes.map(({ file }) => join(store.worktree, file)) }
})

/** Nothing of a snapshot that the store has lost: nobody knows what it held. */
const restorations = (store: SnapshotStore, hash: string, now: string) =>
  store.changes(hash, now).pipe(
    Effect.map((changes) => changes.map((change): Restoration => ({ ...change, hash }))),
    Effect.catch(({ message }) =>
      Effect.as(Effect.logWarning("snapshot is missing, keeping its files", { hash, message }), []),
    ),
  )

const revert = Effect.fnUntraced(function* (store: SnapshotStore, patches: ReadonlyArray<Patch>) {
  const before = yield* store.track
  const origins = new Map<string, string>()
  for (const { hash, files } of patches)
    for (const path of files) {
      const file = relative(store.worktree, path).replaceAll(sep, "/")
      if (!origins.has(file)) origins.set(file, hash)
    }
  const changes = yield* Effect.forEach(new Set(origins.values()), (hash) => restorations(store, hash, before))
  const files = changes.flat().filter(({ file, hash }) => origins.get(file) === hash)
  yield* putBack(store, files)
  return { before, after: files.length ? yield* store.track : before }
})

const restore = Effect.fnUntraced(function* (store: SnapshotStore, hash: string, since: string | undefined) {
  const now = yield* store.track
  const edited = new Set((yield* restorations(store, since ?? now, now)).map(({ file }) => file))
  const reverted = new Set((yield* restorations(store, hash, since ?? now)).map(({ file }) => file))
  const isLeftOut = yield* store.leftOut(hash)
  const files = yield* restorations(store, hash, now)
  yield* putBack(
    store,
    files.filter(({ file }) => reverted.has(file) && !edited.has(file) && !isLeftOut(file)),
  )
})

const comparing = ["-c", `core.bigFileThreshold=${largestDiff}`, "diff", ...plainDiff]

const diff = Effect.fnUntraced(function* (store: SnapshotStore, hash: string, to: string | undefined) {
  const end = to ?? (yield* store.locked(store.track))
  if (hash === end) return ""
  return yield* store.run([...comparing, "--unified=3", "--end-of-options", hash, end, "--", store.scope])
})

const diffFull = Effect.fnUntraced(function* (store: SnapshotStore, from: string, to: string) {
  if (from === to) return []
  const compare = (context: number, paths: ReadonlyArray<string>) =>
    Effect.map(
      store.run([
        ...comparing,
        "--raw",
        "--numstat",
        "--patch",
        "-z",
        `--unified=${context}`,
        "--end-of-options",
        from,
        to,
        "--",
        ...paths,
      ]),
      parseDiff,
    )
  const isLeftOut = yield* store.leftOut(from, to)
  // no file has more lines than bytes
  const whole = (yield* compare(largestDiff, [store.scope])).filter(({ file }) => !isLeftOut(file))
  const large = whole.filter(({ patch, status }) => status === "modified" && patch.length > largestWholePatch)
  const short = yield* Effect.forEach(Array.chunksOf(large, revertBatch), (batch) =>
    compare(
      3,
      batch.map(({ file }) => file),
    ),
  )
  const patches = new Map([...whole, ...short.flat()].map(({ file, patch }) => [file, patch]))
  let room = largestSnapshotDiff
  return whole.map((entry): FileDiff => {
    const patch = withPlainHeader(entry.file, patches.get(entry.file)!)
    if (patch.length > room) return { ...entry, patch: "" }
    room -= patch.length
    return { ...entry, patch }
  })
})

/** git's hunks under the header of the text diff library, as the tools' own patches have it. */
const withPlainHeader = (file: string, patch: string) => {
  if (!patch) return ""
  // a file that became a link has two patches
  const hunks = patch.split(/(?<=\n)(?=diff --git )/).map((section) => {
    const start = section.indexOf("\n@@ ")
    return start < 0 ? "" : section.slice(start + 1)
  })
  return `Index: ${file}\n${"=".repeat(67)}\n--- ${file}\t\n+++ ${file}\t\n${hunks.join("")}`
}
