// What a change looks like to the user and the model.
import { createTwoFilesPatch } from "diff"
import { settings } from "./settings.ts"
import { withLineEnd } from "./text-file.ts"

export interface Difference {
  /** A unified diff. */
  readonly patch: string
  readonly additions: number
  readonly deletions: number
}

/** The difference of two texts; line ends don't count. `name` stands for both files. */
export const difference = (name: string, before: string, after: string): Difference => {
  const [old, current] = [withLineEnd(before, "\n"), withLineEnd(after, "\n")]
  const options = { timeout: settings.diffTimeout }
  const patch =
    createTwoFilesPatch(name, name, old, current, undefined, undefined, options) ?? whole(name, old, current)
  // the headers stand before the first "@@"
  const lines = patch.slice(Math.max(patch.indexOf("\n@@"), 0)).split("\n")
  const count = (sign: string) => lines.filter((line) => line.startsWith(sign)).length
  return { patch, additions: count("+"), deletions: count("-") }
}

/** For texts so different that comparing them line by line takes too long. */
const whole = (name: string, before: string, after: string) => {
  const side = (text: string, sign: string) => {
    const lines = text.split("\n")
    const end = lines.at(-1) === "" ? (lines.pop(), []) : ["\\ No newline at end of file"]
    return { count: lines.length, lines: [...lines.map((line) => sign + line), ...(lines.length ? end : [])] }
  }
  const [old, current] = [side(before, "-"), side(after, "+")]
  const range = ({ count }: { count: number }) => `${count ? 1 : 0},${count}`
  const header = ["=".repeat(67), `--- ${name}`, `+++ ${name}`, `@@ -${range(old)} +${range(current)} @@`]
  return [...header, ...old.lines, ...current.lines, ""].join("\n")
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
