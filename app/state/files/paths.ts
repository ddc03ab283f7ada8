import { attempt } from "../../ui/attempt.ts"
// Files reach the page as relative and absolute paths, as addresses, and in git's quotes. Here they get one form.

const fileScheme = "file://"

export const stripQueryAndHash = (text: string): string => text.replace(/[?#].*/s, "")

const gitEscapes: Record<string, number> = { n: 10, r: 13, t: 9, b: 8, f: 12, v: 11 }

/** Git writes a path with unusual characters in double quotes, and its bytes as escapes. */
export const unquoteGitPath = (text: string): string => {
  if (text.length < 2 || !text.startsWith('"') || !text.endsWith('"')) return text
  const pieces = text.slice(1, -1).matchAll(/\\([0-7]{1,3})|\\(.)|(.)/gs)
  const bytes = Uint8Array.from(pieces, ([, octal, escaped, plain]) => {
    if (octal) return Number.parseInt(octal, 8)
    return escaped ? (gitEscapes[escaped] ?? escaped.charCodeAt(0)) : plain!.charCodeAt(0)
  })
  return new TextDecoder().decode(bytes)
}

const isWindowsRoot = (root: string) => /^([a-z]:|\\\\)/i.test(root)

/** The path as it stands in a "file://" address. Elsewhere than on Windows a backslash belongs to the name. */
export const encodeFilePath = (path: string, root = path): string => {
  const slashed = isWindowsRoot(root) ? path.toWellFormed().replaceAll("\\", "/") : path.toWellFormed()
  const segments = (/^[a-z]:/i.test(slashed) ? `/${slashed}` : slashed).split("/")
  const isDrive = (segment: string, index: number) => index === 1 && /^[a-z]:$/i.test(segment)
  return segments.map((segment, index) => (isDrive(segment, index) ? segment : encodeURIComponent(segment))).join("/")
}

/** Only in an address do "#", "?" and "%" mean something: in a plain path they belong to the name. */
export const pathOfAddress = (input: string): string => {
  if (!input.startsWith(fileScheme)) return input
  const encoded = stripQueryAndHash(input.slice(fileScheme.length)).replace(/^\/(?=[a-z]:\/)/i, "")
  return attempt(() => decodeURIComponent(encoded), encoded)
}

/** The path as it is where the root doesn't hold it. */
const withoutRoot = (path: string, root: string): string => {
  const canonical = (text: string) => (isWindowsRoot(root) ? text.toLowerCase() : text).replaceAll("\\", "/")
  const rest = path.slice(root.length)
  const endsAtSeparator = /[\\/]$/.test(root) || /^([\\/]|$)/.test(rest)
  return endsAtSeparator && canonical(path.slice(0, root.length)) === canonical(root) ? rest : path
}

/** Relative to the root, with "/" on every system; nothing for a file that lies elsewhere. */
export const pathWithin = (path: string, root: string): string | undefined => {
  const rest = withoutRoot(path, root)
  if (rest === path) return undefined
  return (isWindowsRoot(root) ? rest.replaceAll("\\", "/") : rest).replace(/^\//, "") || undefined
}

/** `root` is read at every call. */
export const createPathHelpers = (root: () => string) => {
  /** Relative to the root, which itself gives the empty text. */
  const normalize = (input: string): string =>
    withoutRoot(unquoteGitPath(pathOfAddress(input)), root())
      .replace(/^\.[\\/]/, "")
      .replace(/^[\\/]/, "")
  return {
    normalize,
    /** The value of the file's tab. */
    tab: (input: string): string => fileScheme + encodeFilePath(normalize(input), root()),
    /** Nothing for a tab that isn't a file's. */
    pathFromTab: (value: string): string | undefined => (value.startsWith(fileScheme) ? normalize(value) : undefined),
    normalizeDir: (input: string): string =>
      (isWindowsRoot(root()) ? normalize(input).replaceAll("\\", "/") : normalize(input)).replace(/\/+$/, ""),
  }
}
export type PathHelpers = ReturnType<typeof createPathHelpers>

/** A file's tab in its one form; any other tab as it is. */
export const normalizeTab = (paths: Pick<PathHelpers, "tab">, value: string): string =>
  value.startsWith(fileScheme) ? paths.tab(value) : value
