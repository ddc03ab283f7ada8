// Repositories among a clone's files. Git takes each folder for one that has a repository's files, even without a ".git".
// Projects that work with Git have some for their tests. Nothing in them is the user's own, so a list says what is harmless.
import { readdir } from "node:fs/promises"
import { dirname, isAbsolute, join, relative, resolve } from "node:path"
import { driveAnswers } from "../system/drive.ts"
import { contains, hostOf, pathOfUrl, realTarget } from "../system/path.ts"
import { signatureOf } from "./git-objects.ts"
import { askGit } from "./git-program.ts"
import { findRepository } from "./git-repository.ts"
import type { Repository } from "./git-repository.ts"

/** One of a repository's settings. Git prints its name in small letters, except the part in quotation marks. */
export interface Setting {
  readonly key: string
  readonly value: string
}

/** History, what Git notes about its own work, and the files that it puts into each new repository. */
const harmlessFile = new RegExp(
  `^(?:${[
    "HEAD|(?:FETCH|ORIG)_HEAD|COMMIT_EDITMSG|config|description|index|packed-refs|shallow",
    String.raw`info.(?:exclude|refs)|hooks.[\w-]+\.sample|(?:.+[\\/])?\.(?:git)?(?:keep|ignore)`,
    String.raw`(?:objects|refs|logs)(?!.info.alternates)[\w\\/.@+#-]+`,
  ].join("|")})$`,
  "i",
)
/** Whatever their values are, these settings start no program and name no file or server. */
const harmlessSetting = new RegExp(
  `^(?:${[
    "core.autocrlf core.bare core.eol core.filemode core.hidedotfiles core.ignorecase core.logallrefupdates core.longpaths",
    "core.precomposeunicode core.quotepath core.repositoryformatversion core.safecrlf core.sharedrepository core.symlinks",
    "extensions.objectformat user.name user.email commit.gpgsign gc.auto receive.denynonfastforwards http.receivepack",
    "uploadpack.allow* remote.*.fetch remote.*.mirror remote.*.prune remote.*.tagopt branch.*.merge branch.*.rebase",
  ]
    .join(" ")
    .replaceAll(".", String.raw`\.`)
    .replaceAll("*", ".*")
    .replaceAll(" ", "|")})$`,
  "s",
)

/**
 * Whether a remote is on a server or in a folder outside the project. A push to a folder runs the hooks there, and a folder
 * in the project came with the clone.
 */
const leadsAway = async (url: string, project: string): Promise<boolean> => {
  if (/^(?:https?|git|ssh):\/\/|^(?:[\w.-]+@)?\w[\w.-]+:(?!:|\/\/)/.test(url)) return true
  const path = pathOfUrl(url) ?? url
  // a relative path, and some of the system's, lead to where the command works
  if (!isAbsolute(path) || path.includes("..") || /^\/(?:proc|dev)\//.test(resolve(path))) return false
  if (hostOf(path) !== undefined || !(await driveAnswers(path))) return false
  const real = realTarget(path)
  return real === project || !contains(project, real)
}

/** A repository that a clone has brought along as ordinary files. */
interface CommittedRepository {
  /** The real path of the project around it. */
  readonly project: string
  /** Its path in the project. */
  readonly name: string
}

/** Undefined for all other repositories, which are the user's own, such as a backup. */
export const findCommitted = async ({
  worktree,
  gitDirectory,
}: Repository): Promise<CommittedRepository | undefined> => {
  const around = gitDirectory === worktree ? await findRepository(dirname(worktree)) : undefined
  if (!around) return undefined
  const { stdout } = await askGit(around.worktree, "ls-files", "-z", "--", ":(glob,icase)**/HEAD")
  // a disk may find the folder by another spelling than Git's, with other capitals or accents
  const head = signatureOf(join(worktree, "HEAD"))
  const name = stdout.split("\0").find((name) => name && signatureOf(join(around.worktree, name)) === head)
  return name === undefined ? undefined : { project: realTarget(around.worktree), name: dirname(name) }
}

/** Whether no Git command can start a program of the repository's, or read a file of the user's because of it. */
export const isHarmless = async (
  folder: string,
  { project }: CommittedRepository,
  settings: ReadonlyArray<Setting>,
): Promise<boolean> => {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  for (const entry of entries) {
    const name = relative(folder, join(entry.parentPath, entry.name))
    if (!entry.isDirectory() && !(entry.isFile() && harmlessFile.test(name))) return false
  }
  const isRemote = (name: string) => settings.some(({ key }) => key === `remote.${name}.url`)
  const judged = settings.map(async ({ key, value }) => {
    if (/^remote\..*\.(?:push)?url$/s.test(key)) return leadsAway(value, project)
    if (/^branch\..*\.(?:push)?remote$/s.test(key)) return isRemote(value) // any other name would be a path
    return harmlessSetting.test(key)
  })
  return (await Promise.all(judged)).every(Boolean)
}
