// The text of a file without what its bytes only carry along: the byte-order mark and the style of its line ends.
import { isUtf8 } from "node:buffer"
import { splitBom } from "../../runtime/bytes.ts"
import { decodeText as decodeAttachment } from "../../session/attachment.ts"
import { ToolError } from "../tool.ts"

type LineEnd = "\n" | "\r\n"

export interface DecodedText {
  readonly text: string
  readonly bom: boolean
  /** An older one, in which the file has to be written, too. */
  readonly encoding?: string | undefined
}

/** The older encoding that a text seems to have: each of its bytes is a character. */
export const olderEncoding = (bytes: Uint8Array): string | undefined =>
  isUtf8(bytes) ? undefined : decodeAttachment(bytes)?.guess

/** Nothing for what is no text, or a damaged one: writing such a file back would destroy it. */
export const decodeText = (bytes: Uint8Array): DecodedText | undefined => {
  if (isUtf8(bytes)) return splitBom(new TextDecoder("utf-8", { ignoreBOM: true }).decode(bytes))
  const encoding = olderEncoding(bytes)
  return encoding === undefined ? undefined : { text: new TextDecoder(encoding).decode(bytes), bom: false, encoding }
}

/** What it gives writes text in an older encoding, and throws when that lacks a character. */
export const encoderFor = (encoding: string): ((text: string) => Uint8Array) => {
  const decoder = new TextDecoder(encoding)
  const bytes = new Map(Array.from({ length: 256 }, (_, byte) => [decoder.decode(Uint8Array.of(byte)), byte]))
  return (text) =>
    Uint8Array.from(text, (character) => {
      const byte = bytes.get(character)
      if (byte !== undefined) return byte
      throw new ToolError({ message: `The file is written in ${encoding}, which has no "${character}"` })
    })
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
