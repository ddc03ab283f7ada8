// Puts files back as snapshots had them. Nothing goes that the present snapshot doesn't hold: it is the way back.
import { Array, Effect } from "effect"
import { chmod, lstat, rm, rmdir } from "node:fs/promises"
import { dirname, join } from "node:path"
import { revertBatch } from "../settings.ts"
import { contains } from "../system/path.ts"
import { foldersOf } from "./snapshot-store.ts"
import type { Change, SnapshotStore } from "./snapshot-store.ts"

/** A file that differs between the snapshot `hash` (before) and the present one (after). */
export interface Restoration extends Change {
  readonly hash: string
}

const executable = "100755"
const link = "120000"
const lookUp = (path: string) => Effect.promise(() => lstat(path).catch(() => undefined))

/** Never fails on one file: what can't be put back stays as it is. */
export const putBack = Effect.fnUntraced(function* (store: SnapshotStore, files: ReadonlyArray<Restoration>) {
  const since = Math.min(...(yield* Effect.forEach(new Set(files.map(({ hash }) => hash)), store.takenAt)))
  // first, because a new folder may stand where a file has to come back
  for (const entry of files) if (!entry.before) yield* remove(store, entry, since)
  const wanted = yield* Effect.filter(
    files.filter(({ before }) => before),
    (entry) => isFree(store, entry),
    { concurrency: 8 },
  )
  for (const [hash, entries] of Map.groupBy(wanted, ({ hash }) => hash))
    for (const batch of Array.chunksOf(entries, revertBatch)) {
      if (yield* Effect.isSuccess(checkOut(store, hash, batch))) continue
      yield* Effect.logInfo("batched checkout failed, falling back to single-file revert", {
        hash,
        files: batch.length,
      })
      for (const entry of batch)
        if (yield* Effect.isFailure(checkOut(store, hash, [entry])))
          yield* Effect.logWarning("file existed in snapshot but checkout failed, keeping", { file: entry.file, hash })
    }
})

const remove = Effect.fnUntraced(function* (
  { worktree, directory }: SnapshotStore,
  { file, hash }: Restoration,
  since: number,
) {
  yield* Effect.logInfo("file did not exist in snapshot, deleting", { file, hash })
  const path = join(worktree, file)
  yield* Effect.tryPromise(() => rm(path, { force: true })).pipe(
    Effect.catch((cause) => Effect.logWarning("file could not be deleted, keeping", { file }, cause)),
  )
  // ends at the first folder that still holds something, or that was there before: git knows no empty ones
  yield* Effect.ignore(
    Effect.tryPromise(async () => {
      for (let folder = dirname(path); folder !== directory && contains(directory, folder); folder = dirname(folder)) {
        const { birthtimeMs } = await lstat(folder)
        if (birthtimeMs > 0 && birthtimeMs < since) return
        await rmdir(folder)
      }
    }),
  )
})

/** git removes whatever stands in a file's way, also what no snapshot holds. */
const isFree = Effect.fnUntraced(function* ({ worktree }: SnapshotStore, { file, after }: Restoration) {
  if (after) return true
  for (const folder of foldersOf(file)) {
    const found = yield* lookUp(join(worktree, folder))
    if (!found) return true
    if (!found.isDirectory()) return false
  }
  const path = join(worktree, file)
  const found = yield* lookUp(path)
  return !found || (found.isDirectory() && (yield* Effect.isSuccess(Effect.tryPromise(() => rmdir(path)))))
})

const checkOut = Effect.fnUntraced(function* (store: SnapshotStore, hash: string, batch: ReadonlyArray<Restoration>) {
  yield* Effect.logInfo("reverting", { hash, files: batch.length })
  const present = yield* Effect.forEach(batch, ({ file }) => lookUp(join(store.worktree, file)), { concurrency: 8 })
  yield* store.run(["checkout", "--quiet", hash, "--", ...batch.map(({ file }) => file)])
  // git knows only the x bit: a file that was private stays so
  for (const [index, { file, before }] of batch.entries()) {
    const found = present[index]
    if (!found?.isFile() || before === link) continue
    const plain = found.mode & 0o666
    const runs = found.mode & 0o111 || (plain & 0o444) >> 2
    yield* Effect.ignore(
      Effect.tryPromise(() => chmod(join(store.worktree, file), before === executable ? plain | runs : plain)),
    )
  }
})
