// Cutting a text to a number of lines and bytes.
export interface Limits {
  readonly maxLines: number
  /** As UTF-8. */
  readonly maxBytes: number
}

/** As many whole lines from one end as the limits allow, in their order. */
export const keepLines = (lines: ReadonlyArray<string>, { maxLines, maxBytes }: Limits, end: "head" | "tail") => {
  let [count, bytes, full] = [0, 0, false]
  while (count < Math.min(lines.length, maxLines)) {
    const line = end === "head" ? lines[count]! : lines[lines.length - 1 - count]!
    const size = Buffer.byteLength(line) + (count ? 1 : 0)
    full = bytes + size > maxBytes
    if (full) break
    bytes += size
    count++
  }
  const kept = end === "head" ? lines.slice(0, count) : lines.slice(lines.length - count)
  return { text: kept.join("\n"), count, bytes, /** Whether the bytes, not the lines, ended it. */ full }
}

/** The end of a text. Of a last line that is too long alone, its end. */
export const tail = (text: string, maxLines: number, maxBytes: number): { text: string; cut: boolean } => {
  const lines = text.split("\n")
  if (lines.length <= maxLines && Buffer.byteLength(text) <= maxBytes) return { text, cut: false }
  const kept = keepLines(lines, { maxLines, maxBytes }, "tail")
  if (kept.count || maxLines < 1) return { text: kept.text, cut: true }
  const bytes = Buffer.from(lines.at(-1)!)
  let start = bytes.length - maxBytes
  while ((bytes[start]! & 0xc0) === 0x80) start++
  return { text: bytes.toString("utf8", start), cut: true }
}
