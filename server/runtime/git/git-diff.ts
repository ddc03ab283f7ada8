// Reads what `git diff --raw --numstat --patch -z` prints.
import type { FileDiff } from "../../../contract/file-diff.ts"

/** The options that make git's output the same whatever the user has configured. */
export const plainDiff = [
  "--no-color",
  "--no-ext-diff",
  "--no-textconv",
  "--no-renames",
  "--no-relative",
  "--src-prefix=a/",
  "--dst-prefix=b/",
  "--submodule=short",
  "--inter-hunk-context=0",
]

const letters = new Map(
  ["a", "b", "t", "n", "v", "f", "r"].map((letter, index) => [String.fromCharCode(index + 7), letter]),
)
/** A name as it stands in a patch's headers. */
const quoted = (name: string) => {
  // oxlint-disable-next-line no-control-regex -- these are what git quotes
  const plain = name.replace(/["\\\x00-\x1f\x7f]/g, (character) => {
    const code = character.charCodeAt(0).toString(8).padStart(3, "0")
    return `\\${/["\\]/.test(character) ? character : (letters.get(character) ?? code)}`
  })
  return plain === name ? name : `"${plain}"`
}

const escapes: Readonly<Record<string, string>> = { n: "\n", r: "\r", t: "\t", b: "\b", f: "\f", v: "\v" }
/** The name that git has printed between quotes; any other text as it is. */
export const unquoteGitPath = (text: string): string => {
  if (text.length < 2 || !text.startsWith('"') || !text.endsWith('"')) return text
  const pieces = [...text.slice(1, -1).matchAll(/\\([0-7]{1,3})|\\(.)|./gsu)].map(([plain, octal, letter]) =>
    octal ? Buffer.of(Number.parseInt(octal, 8)) : Buffer.from(letter ? (escapes[letter] ?? letter) : plain),
  )
  return Buffer.concat(pieces).toString()
}

/** A patch by its files, as `plainDiff` names them. */
export const sections = (patch: string) =>
  patch.split(/^(?=diff --git )/m).map((text) => {
    const names = text.slice("diff --git ".length, text.indexOf("\n"))
    // both names are the same but for their first letter
    return { text, file: unquoteGitPath(names.slice(0, names.length >> 1)).slice("a/".length) }
  })

const statuses: Record<string, FileDiff["status"]> = { A: "added", D: "deleted" }

export const parseDiff = (output: string): FileDiff[] => {
  const files = new Map<string, { -readonly [Key in keyof FileDiff]: FileDiff[Key] }>()
  const fields = output.split("\0")
  let next = 0
  while (fields[next]?.startsWith(":")) {
    const status = statuses[fields[next]!.at(-1)!] ?? "modified"
    const file = fields[next + 1]!
    files.set(file, { file, patch: "", additions: 0, deletions: 0, status })
    next += 2
  }
  const binary = new Set<string>()
  for (; next < fields.length; next++) {
    const [, additions, deletions, file] = /^(\d+|-)\t(\d+|-)\t(.+)$/s.exec(fields[next]!) ?? []
    const known = file === undefined ? undefined : files.get(file)
    if (!known) break
    if (additions === "-") binary.add(known.file)
    known.additions += Number(additions) || 0
    known.deletions += Number(deletions) || 0
  }
  // a line of a file always stands behind a sign, so this is a header
  const patches = fields
    .slice(next)
    .join("\0")
    .replace("\0", "")
    .split(/(?<=\n)(?=diff --git )/) // other characters that end a line for JavaScript belong to the files
  const headers = new Map([...files].map(([name, file]) => [`${quoted(`a/${name}`)} ${quoted(`b/${name}`)}`, file]))
  for (const patch of patches) {
    const file = headers.get(patch.slice("diff --git ".length, patch.indexOf("\n")))
    if (file && !binary.has(file.file)) file.patch += patch
  }
  return [...files.values()]
}
