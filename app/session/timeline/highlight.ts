import type { AgentPart, FilePart } from "../../../contract/message.ts"
import { LONG_LINE } from "./settings.ts"

interface Segment {
  readonly text: string
  /** Absent for plain text. */
  readonly kind?: "file" | "agent"
}

export interface PromptPiece {
  readonly kind: "words" | "code"
  readonly text: string
  /** Where it begins in the prompt. */
  readonly start: number
}

/** A prompt's own words, and the code that stands fenced between them. */
export const piecesOf = (text: string): PromptPiece[] => {
  const pieces: PromptPiece[] = []
  const add = (kind: PromptPiece["kind"], start: number, end: number) => {
    const piece = text.slice(start, end)
    const lead = kind === "words" ? /^\s*/.exec(piece)![0].length : 0
    if (piece.trim()) pieces.push({ kind, text: piece.slice(lead).trimEnd(), start: start + lead })
  }
  let end = 0
  for (const fence of text.matchAll(/^ {0,3}(`{3,}|~{3,})[^`\n]*\n[^]*?(?:^ {0,3}\1[`~]*[ \t]*$|$(?![^]))/gm)) {
    add("words", end, fence.index)
    end = fence.index + fence[0].length
    add("code", fence.index, end)
  }
  add("words", end, text.length)
  return pieces
}

/** Whether it is too long for the head of a turn. */
export const isLongPiece = (text: string, lines: number): boolean =>
  text.split("\n", lines + 2).length > lines + 1 || text.length > lines * LONG_LINE

/** The words of a prompt, cut at its mentions, whose places count from the prompt's beginning. Of two that overlap the earlier one counts. */
export const segmentsOf = (
  { text, start: offset }: Pick<PromptPiece, "text" | "start">,
  references: ReadonlyArray<Pick<FilePart, "source">>,
  agents: ReadonlyArray<Pick<AgentPart, "source">>,
): Segment[] => {
  const ranges = [
    ...references.flatMap(({ source }) => (source ? [{ ...source.text, kind: "file" as const }] : [])),
    ...agents.flatMap(({ source }) => (source ? [{ ...source, kind: "agent" as const }] : [])),
  ]
  const segments: Segment[] = []
  let position = 0
  for (const { start, end, kind } of ranges.toSorted((a, b) => a.start - b.start)) {
    const [from, to] = [start - offset, end - offset]
    if (from < position || to < from || to > text.length) continue
    segments.push({ text: text.slice(position, from) }, { text: text.slice(from, to), kind })
    position = to
  }
  return [...segments, { text: text.slice(position) }].filter(({ text }) => text)
}
