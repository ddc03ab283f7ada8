// What stands in a tool's output where it was too long: a notice for the model, a sign for the user.

/** Tells the model where the whole output lies, and how to read it without reading all of it. */
export const truncationNotice = (path: string): string =>
  `The output was truncated. Full output saved to: ${path}\nUse Grep to search the full content or Read with offset/limit to view specific sections.`

/** What the model sees of a text of which one end is left. `removed`: "5 lines" or "300 bytes". */
export const withNotice = (kept: string, removed: string, notice: string, end: "head" | "tail"): string => {
  const gap = `...${removed} truncated...\n\n${notice}`
  return end === "head" ? `${kept}\n\n${gap}` : `${gap}\n\n${kept}`
}

/** The same for the user, who has a button for the file. */
export const withoutNotice = (output: string, path: string): string => {
  const [before, ...after] = output.split(truncationNotice(path))
  return after.length ? [before!.replace(/\.{3}.+ truncated\.{3}\n\n$/, "…"), ...after].join("") : output
}
