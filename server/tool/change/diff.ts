// What a change looks like to the user and the model.
import { formatPatch, structuredPatch, type StructuredPatchHunk } from "diff"
import { settings } from "../settings.ts"
import { withLineEnd } from "./text-file.ts"

export interface Difference {
  /** A unified diff. */
  readonly patch: string
  readonly additions: number
  readonly deletions: number
}

/** Unchanged lines around a change. */
const context = 4

/** The difference of two texts; line ends don't count. `name` stands for both files. */
export const difference = (name: string, before: string, after: string): Difference => {
  const old = withLineEnd(before, "\n")
  const current = withLineEnd(after, "\n")
  const { start, end } = surroundings(old, current)
  const from = old.slice(start, old.length - end)
  const to = current.slice(start, current.length - end)
  const options = { context, timeout: settings.diffTimeout }
  const isComparable = from.length + to.length <= settings.longestCompared
  const patch = (isComparable && structuredPatch(name, name, from, to, undefined, undefined, options)) || {
    oldFileName: name,
    newFileName: name,
    oldHeader: undefined,
    newHeader: undefined,
    hunks: [replaced(from, to)],
  }
  const skipped = old.slice(0, start).split("\n").length - 1
  for (const hunk of patch.hunks) {
    hunk.oldStart += skipped
    hunk.newStart += skipped
  }
  const counts = countsOf(patch.hunks.map(({ lines }) => lines))
  return { patch: formatPatch({ ...patch, hunks: shortened(patch.hunks) }), ...counts }
}

const countsOf = (parts: ReadonlyArray<ReadonlyArray<string>>) => {
  const count = (sign: string) =>
    parts.reduce((sum, lines) => sum + lines.filter((line) => line.startsWith(sign)).length, 0)
  return { additions: count("+"), deletions: count("-") }
}

/** Ends a patch that nobody would read with a line that counts the rest: it is stored, sent and drawn as a whole. */
const shortened = (hunks: StructuredPatchHunk[]): StructuredPatchHunk[] => {
  let left: number = settings.longestPatch
  for (const [index, hunk] of hunks.entries()) {
    const cut = hunk.lines.findIndex((line) => (left -= line.length + 1) < 0)
    if (cut < 0) continue
    const shown = hunk.lines.slice(0, cut)
    const rest = countsOf([hunk.lines.slice(cut), ...hunks.slice(index + 1).map(({ lines }) => lines)])
    const lines = [...shown, ` … (+${rest.additions} −${rest.deletions})`]
    const { additions, deletions } = countsOf([lines])
    const unchanged = lines.filter((line) => line.startsWith(" ")).length
    const last = { ...hunk, lines, oldLines: unchanged + deletions, newLines: unchanged + additions }
    return [...hunks.slice(0, index), last]
  }
  return hunks
}

/** How many characters at both ends are of no interest: whole lines, alike in both texts, and far from the change. */
const surroundings = (old: string, current: string) => {
  const shorter = Math.min(old.length, current.length)
  let start = 0
  while (start < shorter && old.charCodeAt(start) === current.charCodeAt(start)) start++
  let end = 0
  while (end < shorter - start && old.charCodeAt(old.length - 1 - end) === current.charCodeAt(current.length - 1 - end))
    end++
  for (let lines = 0; start > 0 && lines <= context; lines++)
    start = start > 1 ? old.lastIndexOf("\n", start - 2) + 1 : 0
  let rest = old.length - end
  for (let lines = 0; rest < old.length && lines <= context; lines++) rest = old.indexOf("\n", rest) + 1 || old.length
  return { start, end: old.length - rest }
}

/** For texts so different that comparing them line by line takes too long. */
const replaced = (from: string, to: string) => {
  const side = (text: string, sign: string) => {
    const lines = text.split("\n")
    const end = lines.at(-1) === "" ? (lines.pop(), []) : ["\\ No newline at end of file"]
    return { count: lines.length, lines: [...lines.map((line) => sign + line), ...(lines.length ? end : [])] }
  }
  const old = side(from, "-")
  const current = side(to, "+")
  const lines = [...old.lines, ...current.lines]
  return { oldStart: 1, oldLines: old.count, newStart: 1, newLines: current.count, lines }
}

/** The diff without the indentation that all of its lines share. */
export const trimDiff = (diff: string): string => {
  const lines = diff.split("\n")
  const first = lines.findIndex((line) => line.startsWith("@@")) // headers stand before it
  const isContent = (line: string, index: number) => index > first && /^[-+ ]/.test(line)
  const common = lines.filter(isContent).reduce((least, line) => {
    const text = line.slice(1)
    return text.trim() ? Math.min(least, text.length - text.trimStart().length) : least
  }, Infinity)
  if (common === 0 || common === Infinity) return diff
  return lines.map((line, index) => (isContent(line, index) ? line[0]! + line.slice(1 + common) : line)).join("\n")
}
