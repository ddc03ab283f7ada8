// A range of lines, as the file viewer, the comments and the prompt's context carry it.
import type { UiText } from "./i18n.tsx"

/** Of a diff: "deletions" counts the lines of the old version, "additions" those of the new one. */
export type Side = "additions" | "deletions"

export interface SelectedLineRange {
  start: number
  /** May be smaller than `start`. */
  end: number
  /** Where `start` lies. A range without sides is on both. */
  side?: Side
  /** Where `end` lies, when that is the other side. */
  endSide?: Side
}

export const cloneSelectedLineRange = ({ start, end, side, endSide }: SelectedLineRange): SelectedLineRange => ({
  start,
  end,
  ...(side && { side }),
  ...(endSide && { endSide }),
})

export const selectionSide = (range: SelectedLineRange): Side => range.endSide ?? range.side ?? "additions"

export const sameLineRange = (a: SelectedLineRange | null, b: SelectedLineRange | null): boolean =>
  a && b
    ? a.start === b.start && a.end === b.end && a.side === b.side && selectionSide(a) === selectionSide(b)
    : a === b

export const isSingleLineSelection = (range: SelectedLineRange | null | undefined): boolean =>
  !!range && range.start === range.end && (range.endSide ?? range.side) === range.side

export const boundsOf = ({ start, end }: SelectedLineRange) => ({
  first: Math.min(start, end),
  last: Math.max(start, end),
})

export const formatSelectedLineLabel = (range: SelectedLineRange, t: UiText["t"]): string => {
  const { first, last } = boundsOf(range)
  return first === last
    ? t("ui.sessionReview.selection.line", { line: first })
    : t("ui.sessionReview.selection.lines", { start: first, end: last })
}

/** What the range holds, and at most the first two lines of it. */
export const excerptOfText = (source: string, range: SelectedLineRange): { quote?: string; preview?: string } => {
  const { first, last } = boundsOf(range)
  const lines = source.split(/\r?\n/).slice(Math.max(first, 1) - 1, Math.max(last, 0))
  return lines.length ? { quote: lines.join("\n"), preview: lines.slice(0, 2).join("\n") } : {}
}

/** Where a range crosses sides, each side belongs to its own end. */
export const lineInSelectedRange = (range: SelectedLineRange | null | undefined, line: number, side?: Side) => {
  if (!range) return false
  const { first, last } = boundsOf(range)
  if (line < first || line > last) return false
  const startSide = range.side ?? range.endSide
  const endSide = range.endSide ?? startSide
  if (!side || !startSide) return true
  if (startSide === endSide) return side === startSide
  if (line !== range.start && line !== range.end) return true
  return (line === range.start && side === startSide) || (line === range.end && side === endSide)
}
