// Finds repositories by their files alone. That also answers for a repository that belongs to another user, where git
// itself refuses, and costs no process.
import { stat } from "node:fs/promises"
import { dirname, join, resolve } from "node:path"
import { readText } from "../system/file-system.ts"

export interface Repository {
  /** The root of the work tree. */
  readonly worktree: string
  readonly gitDirectory: string
  /** Where objects and configuration lie: for a linked worktree the main repository's git directory. */
  readonly commonDirectory: string
}

const read = (path: string) => readText(path).catch(() => undefined)

/** The repository whose work tree begins at this directory. */
export const repositoryAt = async (worktree: string): Promise<Repository | undefined> => {
  const entry = join(worktree, ".git")
  const link = /^gitdir: (.+?)\s*$/s.exec((await read(entry)) ?? "")?.[1]
  const gitDirectory = link ? resolve(worktree, link) : entry
  const [head, config] = await Promise.all(
    ["HEAD", "config"].map((name) => stat(join(gitDirectory, name)).catch(() => undefined)),
  )
  // git would wait for ever for the end of a pipe
  if (!head?.isFile() || (config && !config.isFile())) return undefined
  const common = (await read(join(gitDirectory, "commondir")))?.trim()
  return { worktree, gitDirectory, commonDirectory: common ? resolve(gitDirectory, common) : gitDirectory }
}

/** What HEAD names, as far as its file tells: only git knows it where references don't lie in files. */
export const readHead = async ({ gitDirectory }: Repository): Promise<{ branch?: string } | undefined> => {
  const head = (await read(join(gitDirectory, "HEAD")))?.trim()
  const branch = head?.startsWith("ref: refs/heads/") ? head.slice("ref: refs/heads/".length) : undefined
  if (branch && branch !== ".invalid") return { branch }
  return head && /^[\da-f]{40,64}$/.test(head) ? {} : undefined
}

/**
 * The address of "origin", else of the first remote, from settings in the form in which git writes them. Of others only
 * git itself knows what they mean.
 */
export const readRemote = async ({ commonDirectory }: Repository): Promise<{ url?: string } | undefined> => {
  const lines = ((await read(join(commonDirectory, "config"))) ?? "").split("\n")
  const remotes: Array<{ readonly name: string; readonly url: string }> = []
  let section: string | undefined
  for (const line of lines) {
    const header = /^\[[a-z\d-]+(?: "([^"\\]*)")?\]$/i.exec(line)
    if (header) section = /^\[remote "/i.test(line) ? header[1] : undefined
    else if (line.startsWith("[")) return undefined
    else if (/url/i.test(line)) {
      const [, key, url] = /^\t(\w+) = ([^\s"\\#;]+)$/.exec(line) ?? []
      if (!key || !url) return undefined
      if (section !== undefined && key.toLowerCase() === "url") remotes.push({ name: section, url })
    }
  }
  return remotes.find(({ name }) => name === "origin") ?? remotes[0] ?? {}
}

/** A folder around a bare repository and its worktrees, without files of its own. */
export const isBare = async ({ gitDirectory, commonDirectory }: Repository): Promise<boolean> => {
  if (gitDirectory !== commonDirectory) return false
  const settings = await Promise.all(["config", "config.worktree"].map((name) => read(join(gitDirectory, name))))
  return settings.some((text) => /^\s*bare\s*=\s*true\s*$/im.test(text ?? ""))
}

export const findRepository = async (directory: string): Promise<Repository | undefined> => {
  for (let level = resolve(directory); ; level = dirname(level)) {
    const found = await repositoryAt(level)
    if (found || dirname(level) === level) return found
  }
}

/** With the folders in which git finds a repository's inside without a ".git" around it: a clone can bring one along. */
export const findAsGit = async (directory: string): Promise<Repository | undefined> => {
  for (let level = resolve(directory); ; level = dirname(level)) {
    const found = (await repositoryAt(level)) ?? (await insideAt(level))
    if (found || dirname(level) === level) return found
  }
}
const insideAt = async (folder: string): Promise<Repository | undefined> => {
  const parts = await Promise.all(["HEAD", "objects", "refs"].map((name) => stat(join(folder, name)).catch(() => null)))
  return parts.includes(null) ? undefined : { worktree: folder, gitDirectory: folder, commonDirectory: folder }
}
