// Which files go back, and how far: each only while it still has the state that is to be taken away.
import type { Change } from "./change-log.ts"
import { isSameFile } from "./git-objects.ts"
import type { FileState } from "./git-objects.ts"
import { foldersOf } from "./snapshot-files.ts"

export interface UndoPlan {
  /** From how the files are now to how they are to be. */
  readonly moves: ReadonlyArray<Change>
  /** The same from how they were before anything was taken back. */
  readonly whole: ReadonlyArray<Change>
  /** Somebody has changed these since: they stay, or go back only as far as that. */
  readonly kept: ReadonlyArray<string>
}

/**
 * `changes` stand in their order. `undone` is what an earlier undo has taken back: that comes back first. `now` also tells of
 * files that stand where a folder has to come back.
 */
export const planUndo = (
  { changes, undone = [] }: { readonly changes: ReadonlyArray<Change>; readonly undone?: ReadonlyArray<Change> },
  now: ReadonlyMap<string, FileState>,
  /** For a folder that stands in the place of one of the files: what lies in it. */
  inside: ReadonlyMap<string, ReadonlyArray<string>> = new Map(),
): UndoPlan => {
  const moves: Change[] = []
  const whole: Change[] = []
  const kept = new Set<string>()
  const back = new Map(undone.map((change) => [change.file, change]))
  const own = Map.groupBy(changes, ({ file }) => file)
  for (const file of new Set([...own.keys(), ...back.keys()])) {
    const before = now.get(file)
    const earlier = back.get(file)
    const isBack = earlier && isSameFile(before, earlier.after)
    if (earlier && !isBack && !isSameFile(before, earlier.before)) kept.add(file)
    const original = isBack ? earlier.before : before
    let after = original
    const ways = own.get(file) ?? []
    // by another undo, or by the user; behind a link it may be there all the same
    const isDone =
      ways.length > 0 &&
      isSameFile(original, ways[0]!.before) &&
      original !== ways.at(-1)!.after && // else only its mode has changed
      !foldersOf(file).some((folder) => now.get(folder))
    for (const change of isDone ? [] : ways.toReversed()) {
      if (!isSameFile(after, change.after)) {
        kept.add(file)
        break
      }
      after = change.before
    }
    if (before !== after) moves.push({ file, before, after })
    if (original !== after) whole.push({ file, before: original, after })
  }
  // what somebody has put into the place of a folder, or of a file, stays with all that would need the place
  const going = new Set(moves.flatMap(({ file, after }) => (after ? [] : [file])))
  const isBlocked = ({ file, after }: Change) =>
    after !== undefined &&
    (foldersOf(file).some((folder) => now.get(folder) && !going.has(folder)) ||
      (inside.get(file) ?? []).some((other) => !going.has(other)))
  const blocked = new Set(moves.filter(isBlocked).map(({ file }) => file))
  for (const file of blocked) kept.add(file)
  const isFree = ({ file }: Change) => !blocked.has(file)
  return { moves: moves.filter(isFree), whole: whole.filter(isFree), kept: [...kept] }
}
