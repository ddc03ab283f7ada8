// Submodules and links, which a clone brings along, according to the index: Git looks into submodules even without a
// ".gitmodules". Most repositories have neither, and need no process.
import { readFile } from "node:fs/promises"
import { join } from "node:path"
import { signatureOf } from "./git-objects.ts"
import { askGit } from "./git-program.ts"
import { findAsGit, repositoryAt } from "./git-repository.ts"
import type { Repository } from "./git-repository.ts"

/** Whole paths. */
export interface SpecialEntries {
  readonly submodules: ReadonlyArray<string>
  readonly links: ReadonlyArray<string>
}

/**
 * Whether the index may have an entry with the mode 120000 or 160000, or names another file that has the entries. Other
 * data can look the same, so only Git knows for certain.
 */
const mayHaveSome = (index: Buffer): boolean => {
  for (const byte of [0xa0, 0xe0])
    // searching for the zeros before it would take far longer
    for (let at = index.indexOf(byte, 2); at >= 0; at = index.indexOf(byte, at + 1))
      if (!index[at - 2] && !index[at - 1] && !index[at + 1]) return true
  return index.includes("\0link")
}

const list = async ({ worktree, gitDirectory }: Repository, index: string): Promise<SpecialEntries> => {
  const isNeeded = mayHaveSome(await readFile(index))
  const { stdout } = isNeeded
    ? await askGit(worktree, "--git-dir", gitDirectory, "ls-files", "--stage", "-z")
    : { stdout: "" }
  const entries = (mode: string) =>
    Array.from(stdout.matchAll(new RegExp(`(?<![^\\0])${mode} [^\\t]*\\t([^\\0]*)`, "g")), ([, path = ""]) =>
      join(worktree, path),
    )
  return { submodules: entries("160000"), links: entries("120000") }
}

const known = new Map<string, { readonly signature: string; readonly entries: SpecialEntries }>()

/** The same object until the index changes. */
export const specialEntries = async (repository: Repository): Promise<SpecialEntries> => {
  const { gitDirectory } = repository
  const index = join(gitDirectory, "index")
  const signature = signatureOf(index)
  const before = known.get(gitDirectory)
  if (before?.signature === signature) return before.entries
  const entries = signature ? await list(repository, index) : { submodules: [], links: [] }
  known.set(gitDirectory, { signature, entries })
  return entries
}

/**
 * The repositories of all submodules that are checked out, including nested ones. Fails if an index can't be read: whoever
 * deletes a work tree must not miss one.
 */
export const submodulesIn = async (repository: Repository): Promise<Repository[]> => {
  const found = await Promise.all((await specialEntries(repository)).submodules.map(repositoryAt))
  const all = found.map(async (one) => (one ? [one, ...(await submodulesIn(one))] : []))
  return (await Promise.all(all)).flat()
}

/**
 * The repository and those of its submodules, including nested ones, each as Git itself finds it. An index that can't be
 * read counts as empty.
 */
export const withSubmodules = async (repository: Repository, seen = new Set<string>()): Promise<Repository[]> => {
  if (seen.has(repository.gitDirectory)) return []
  seen.add(repository.gitDirectory)
  const { submodules } = await specialEntries(repository).catch(() => ({ submodules: [] }))
  const inner = await Promise.all(submodules.map(findAsGit))
  const found = await Promise.all(inner.flatMap((one) => (one ? withSubmodules(one, seen) : [])))
  return [repository, ...found.flat()]
}
