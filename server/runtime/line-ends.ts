// The style of a text's line ends.
export type LineEnd = "\n" | "\r\n"

/** The one that most lines have. */
export const lineEndOf = (text: string): LineEnd => {
  let all = 0
  let windows = 0
  for (let at = text.indexOf("\n"); at >= 0; at = text.indexOf("\n", at + 1)) {
    all++
    if (text[at - 1] === "\r") windows++
  }
  return windows * 2 > all ? "\r\n" : "\n"
}

/** What a whole new text becomes in place of an old one: a file with Windows line ends keeps them. */
export const inStyleOf = (before: string | undefined, text: string): string =>
  before !== undefined && lineEndOf(before) === "\r\n" && !text.includes("\r\n") ? withLineEnd(text, "\r\n") : text

export const withLineEnd = (text: string, end: LineEnd): string => {
  const plain = text.replaceAll("\r\n", "\n")
  return end === "\n" ? plain : plain.replaceAll("\n", end)
}
