// The text of a file without what its bytes only carry along: the byte-order mark and the style of its line ends.
import { splitBom } from "../../runtime/bytes.ts"

type LineEnd = "\n" | "\r\n"

/** Nothing when the bytes aren't UTF-8: writing such a file back would destroy it. */
export const decodeText = (bytes: Uint8Array): { readonly text: string; readonly bom: boolean } | undefined => {
  try {
    return splitBom(new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes))
  } catch {
    return undefined
  }
}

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
