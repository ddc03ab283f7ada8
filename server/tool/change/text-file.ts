// The text of a file without what its bytes only carry along: the byte-order mark and the encoding.
import { isUtf8 } from "node:buffer"
import { sameBytes, splitBom } from "../../runtime/bytes.ts"
import { decodeText as decodeAny, markedEncoding } from "../../runtime/decode-text.ts"
import { doubleByteLetters } from "../../runtime/double-byte.ts"
import { ToolError } from "../tool.ts"

export interface DecodedText {
  readonly text: string
  readonly bom: boolean
  /** Another one than UTF-8, in which the file has to be written, too. */
  readonly encoding?: string | undefined
}

/** The older encoding that a text seems to have. */
export const olderEncoding = (bytes: Uint8Array): string | undefined =>
  isUtf8(bytes) ? undefined : decodeAny(bytes)?.guess

/** Nothing for what is no text, or a damaged one: writing such a file back would destroy it. */
export const decodeText = (bytes: Uint8Array): DecodedText | undefined => {
  if (isUtf8(bytes)) return splitBom(new TextDecoder("utf-8", { ignoreBOM: true }).decode(bytes))
  const encoding = markedEncoding(bytes) ?? olderEncoding(bytes)
  if (encoding === undefined) return undefined
  const text = new TextDecoder(encoding).decode(bytes)
  return canBeWritten(text, encoding, bytes) ? { text, bom: false, encoding } : undefined
}

/** Some encodings have two ways to write a character, and damaged texts have characters of none. */
const canBeWritten = (text: string, encoding: string, bytes: Uint8Array) => {
  try {
    return sameBytes(encoderFor(encoding)(text), bytes)
  } catch {
    return false
  }
}

/** What it gives writes text in an older encoding, and throws when that lacks a character. */
export const encoderFor = (encoding: string): ((text: string) => Uint8Array) => {
  if (encoding.startsWith("utf-16"))
    return (text) => {
      const bytes = Buffer.from(`\ufeff${text}`, "utf16le")
      return encoding === "utf-16be" ? bytes.swap16() : bytes
    }
  const codes = codesOf(encoding)
  return (text) => {
    const bytes = new Uint8Array(text.length * 2)
    let end = 0
    for (const character of text) {
      const code = codes.get(character)
      if (code === undefined)
        throw new ToolError({ message: `The file is written in ${encoding}, which has no "${character}"` })
      if (code > 0xff) bytes[end++] = code >> 8
      bytes[end++] = code & 0xff
    }
    return bytes.subarray(0, end)
  }
}

const known = new Map<string, ReadonlyMap<string, number>>()
/** Of two ways to write a character the first one counts. */
const codesOf = (encoding: string): ReadonlyMap<string, number> => {
  const found = known.get(encoding)
  if (found) return found
  const decoder = new TextDecoder(encoding)
  const single = Array.from({ length: 256 }, (_, byte) => [decoder.decode(Uint8Array.of(byte)), byte] as const)
  const codes = new Map([...single, ...doubleByteLetters(encoding)].toReversed())
  codes.delete("\ufffd")
  known.set(encoding, codes)
  return codes
}
