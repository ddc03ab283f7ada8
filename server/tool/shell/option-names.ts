// Files whose names a program would take for options. A stranger's repository can have "-i.md", with which "sed -n 1p *.md"
// changes the others, or "--pre=./x", with which "rg main $(git ls-files)" runs a program of the repository.
import { readdir } from "node:fs/promises"
import { join } from "node:path"
import type { CommandLine } from "./command-line.ts"
import type { NamedPath } from "./command-paths.ts"

/** Returns why the line isn't run if one of its patterns matches such a file. `matches` has the files of each path. */
export const matchedOption = (
  named: ReadonlyArray<NamedPath>,
  matches: ReadonlyArray<ReadonlyArray<NamedPath>>,
): string | undefined => {
  const unsafe = named.find(({ path, mayBeOption }, at) => {
    const dash = join(path, "-") // alone, it is no option
    return mayBeOption && matches[at]!.some(({ path }) => path !== dash && path.startsWith(dash))
  })
  return (
    unsafe &&
    `${unsafe.pattern} matches a file whose name begins with "-", which the program would take for an option. ` +
      `Write ./${unsafe.pattern} instead.`
  )
}

/** The closing quote is optional, because in a long line, the search for a missing one could take seconds. */
const quoted = /'[^']*'?|"(?:\\.|[^"\\])*"?|<<.*/gs
/** Finds the command whose output becomes arguments. After "--", these are no options, and "echo" has none that matter. */
const substitution = /^(?!echo )(?:(?!\s--\s).)*?\s(?:\$\(|`)(.*)/s
/** Finds "xargs rm", but neither "xargs rm --" nor "xargs -I{} rm ./{}". */
const takesNames = /^xargs\b(?!.*(?:\s--(?!\S)|\/\{\}))/s
/** Commands that print bare names. "find ." and "grep -rl x ." write "./" before each. */
const listsNames =
  /^(?:(?:fd|ls)\b|git [^)]*(?:ls-files|status|--name-only)|(?:git grep|(?:grep|rg)(?!.* \.\/?(?![\w./])))[^)]* (?:--files|-\w*l))/

/** Returns why the line isn't run if one of its programs could get such a name from another one. */
export const listedOption = async (
  { commands }: CommandLine,
  cwd: string,
  named: ReadonlyArray<NamedPath>,
): Promise<string | undefined> => {
  const texts = commands.map(({ text }) => text)
  const last = texts.findLastIndex((text) => takesNames.test(text))
  const before = texts.slice(0, last + 1).filter((text) => !text.includes("xargs"))
  // also the "ls" of "timeout 5 ls | xargs rm", which is listed later, but not the one of "find . | xargs ls"
  const isPiped = (text: string) => before.some((whole) => ` ${whole}`.endsWith(` ${text}`))
  const substituted = (text: string) => substitution.exec(text.replace(quoted, "''"))?.[1] ?? ""
  const isSource = (text: string) => (listsNames.test(text) && isPiped(text)) || listsNames.test(substituted(text))
  if (!texts.some(isSource)) return undefined
  // only folders in which commands run: "cd" neither reads its folder nor looks into it
  const folders = new Set([cwd, ...named.flatMap(({ path, use, looks }) => (use || looks ? [] : path))])
  const names = await Promise.all(Array.from(folders, (folder) => readdir(folder).catch(() => [])))
  const name = names.flat().find((name) => /^-\d*[^\d.]/.test(name)) // "-1.json" does no harm
  return (
    name &&
    `A program that gets the name ${JSON.stringify(name)} takes it for an option. Write "--" after the program's own ` +
      'options, as in "xargs sed -i -- s/a/b/" or "rg -n -- x $(git ls-files)", or list the files with "find .".'
  )
}
