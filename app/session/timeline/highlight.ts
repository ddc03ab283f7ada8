import type { AgentPart, FilePart } from "../../../contract/message.ts"

interface Segment {
  readonly text: string
  /** Absent for plain text. */
  readonly kind?: "file" | "agent"
}

/** A prompt's text, cut at its mentions. Of two that overlap the earlier one counts. */
export const segmentsOf = (
  text: string,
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
    if (start < position || end < start) continue
    segments.push({ text: text.slice(position, start) }, { text: text.slice(start, end), kind })
    position = end
  }
  return [...segments, { text: text.slice(position) }].filter(({ text }) => text)
}
