// A small git repository with the names that break careless code.
import { execFileSync } from "node:child_process"
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"

/** `i.tsx` is what the other name matches when it is taken for a pattern. */
export const trickyNames = ["Отчёт.txt", "[id].tsx", "i.tsx", 'say "hi".txt', "two\nlines.txt", "src/main.ts"]

/** Runs git as a fixed author, without the settings of this machine. */
export const git = (directory: string, ...args: string[]): string =>
  execFileSync("git", args, {
    cwd: directory,
    encoding: "utf8",
    stdio: ["ignore", "pipe", "pipe"],
    env: {
      PATH: process.env.PATH,
      GIT_CONFIG_GLOBAL: "/dev/null",
      GIT_CONFIG_SYSTEM: "/dev/null",
      ...Object.fromEntries(["AUTHOR", "COMMITTER"].map((role) => [`GIT_${role}_NAME`, "Ana"])),
      ...Object.fromEntries(["AUTHOR", "COMMITTER"].map((role) => [`GIT_${role}_EMAIL`, "ana@example.org"])),
    },
  })

export const writeFiles = (directory: string, files: Readonly<Record<string, string | Uint8Array>>) => {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(directory, name)), { recursive: true })
    writeFileSync(join(directory, name), content)
  }
}

export const makeRepository = () => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "repository-")))
  const [directory, remote, worktree] = ["main", "remote.git", "linked"].map((name) => join(root, name)) as [
    string,
    string,
    string,
  ]
  mkdirSync(directory)
  git(directory, "init", "--quiet", "--initial-branch=main")
  writeFiles(directory, Object.fromEntries(trickyNames.map((name) => [name, `first line\n${name}\nlast line\n`])))
  writeFiles(directory, { ".gitignore": ".env\n", "picture.png": Uint8Array.from({ length: 256 }, (_, byte) => byte) })
  git(directory, "add", "--all")
  git(directory, "commit", "--quiet", "--message=First")
  git(directory, "clone", "--quiet", "--bare", ".", remote)
  git(directory, "remote", "add", "origin", remote)
  git(directory, "fetch", "--quiet")
  git(directory, "worktree", "add", "--quiet", "-b", "linked", worktree)
  writeFiles(directory, { ".env": "SECRET=1\n" })
  return {
    /** The main checkout, on the branch "main". */
    directory,
    /** Linked to the main checkout, on the branch "linked". */
    worktree,
    /** A bare repository, known as origin. */
    remote,
    /** A new checkout beside the others. */
    clone: (name: string) => {
      git(root, "clone", "--quiet", remote, name)
      return join(root, name)
    },
    remove: () => rmSync(root, { recursive: true, force: true }),
  }
}
