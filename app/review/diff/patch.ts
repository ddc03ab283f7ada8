// Reads the patches of git and of the tools. What can't be read, or ends too early, counts as no patch.
import { parsePatch, type StructuredPatchHunk } from "diff"

type Hunks = readonly StructuredPatchHunk[]

export const hunksOf = (patch: string): Hunks => {
  try {
    const hunks = parsePatch(patch)[0]?.hunks ?? []
    return hunks.every(({ oldStart, newStart }) => oldStart >= 0 && newStart >= 0) ? hunks : []
  } catch {
    return []
  }
}

/** The tools write a few lines around each change under plain names; git and the snapshots may write all. */
const mayBeWhole = (patch: string) =>
  patch.startsWith("diff --git ") || /^--- [^\n]*\t\r?\n\+\+\+ [^\n]*\t\r?$/m.test(patch)

/** Both versions of the file, when the patch holds them whole. */
export const completePatchContents = (patch: string, hunks = hunksOf(patch)) => {
  const [hunk] = hunks
  if (!hunk || hunks.length > 1 || hunk.oldStart > 1 || hunk.newStart > 1 || !mayBeWhole(patch)) return undefined
  let before = ""
  let after = ""
  for (const [at, line] of hunk.lines.entries()) {
    const sign = line[0]
    if (sign === "\\") continue
    if (sign !== " " && sign !== "-" && sign !== "+") return undefined
    const text = line.slice(1) + (hunk.lines[at + 1]?.startsWith("\\") ? "" : "\n")
    if (sign !== "+") before += text
    if (sign !== "-") after += text
  }
  return { before, after }
}

/** The hunks under a header that the widget's parser takes. It names no real file: a name may hold anything. */
export const patchInput = (hunks: Hunks): string => {
  const range = (start: number, count: number) => `${count ? start : start - 1},${count}`
  const texts = hunks.map(
    ({ oldStart, oldLines, newStart, newLines, lines }) =>
      `@@ -${range(oldStart, oldLines)} +${range(newStart, newLines)} @@\n${lines.map((line) => line || " ").join("\n")}\n`,
  )
  return `--- file\n+++ file\n${texts.join("")}`
}

/** Without the mark of an open last line that lies far from every change: trimming would take it for a change. */
export const withoutFarEnd = (hunk: StructuredPatchHunk, context: number): StructuredPatchHunk => {
  const { lines } = hunk
  const isFar = lines.at(-1)?.startsWith("\\") && lines.slice(-context - 2, -1).every((line) => line.startsWith(" "))
  return isFar ? { ...hunk, lines: lines.slice(0, -1) } : hunk
}
