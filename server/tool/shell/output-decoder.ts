// What a command prints, as text. On Windows many programs write into a pipe in the system's old encoding, whatever the
// console is set to.
import { StringDecoder } from "node:string_decoder"
import { doubleByteEncoding } from "../../runtime/double-byte.ts"

interface OutputDecoder {
  write(chunk: Buffer): string
  /** For a pause in the middle of a line, as at a question: what is held back shows, unless it is a part of a letter. */
  flush?(): string
  /** Gives what is still held back: the beginning of a letter. */
  end(): string
}

const newline = 0x0a
const isUtf8 = (bytes: Buffer) => {
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes) !== undefined
  } catch {
    return false
  }
}

/** How many bytes at the end begin a letter whose rest is still to come. */
const unfinished = (bytes: Buffer): number => {
  for (let length = 1; length <= Math.min(3, bytes.length); length++) {
    const byte = bytes[bytes.length - length]!
    if (byte < 0x80) return 0
    if (byte >= 0xc2) return length < (byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : 2) ? length : 0
  }
  return 0
}

/** The share of the letters that stand in whole Cyrillic words. */
const cyrillic = (text: string): number => {
  const letters = text.match(/[^\0-\x7f]/g)?.length ?? 0
  const words = text.match(/(?<![а-яё])(?:[А-ЯЁ]?[а-яё]+|[А-ЯЁ]+)(?![А-Яа-яЁё])/g) ?? []
  return words.join("").length / letters
}

const guess = (bytes: Buffer, last: string | undefined): string => {
  const share = (encoding: string) => cyrillic(new TextDecoder(encoding).decode(bytes)) + (encoding === last ? 0.1 : 0)
  const [best] = ["windows-1251", "ibm866"].toSorted((a, b) => share(b) - share(a))
  return share(best!) > 0.6 ? best! : (doubleByteEncoding(bytes) ?? last ?? "utf-8")
}

export const createOutputDecoder = (platform = process.platform): OutputDecoder => {
  if (platform !== "win32") return new StringDecoder("utf8") // a letter can be split between two chunks
  let rest: Buffer = Buffer.alloc(0)
  /** That of the line that isn't over yet, if it isn't UTF-8, and of the last such line. */
  let line: string | undefined
  let last: string | undefined

  const decode = (bytes: Buffer): string => {
    const isSound = isUtf8(bytes)
    if (!isSound) line ??= last = guess(bytes, last)
    const text = new TextDecoder(isSound ? "utf-8" : line).decode(bytes)
    if (bytes.at(-1) === newline) line = undefined
    return text
  }
  return {
    write(chunk) {
      const bytes = Buffer.concat([rest, chunk])
      const texts: string[] = []
      let from = 0
      for (let at = bytes.indexOf(newline); at >= 0; at = bytes.indexOf(newline, from)) {
        texts.push(decode(bytes.subarray(from, at + 1)))
        from = at + 1
      }
      const begun = bytes.subarray(from)
      const whole = begun.subarray(0, begun.length - unfinished(begun))
      // some programs write letter by letter, and of a single one nobody can tell the encoding
      const isSound = isUtf8(whole)
      rest = isSound ? begun.subarray(whole.length) : begun
      if (isSound && whole.length) texts.push(decode(whole))
      return texts.join("")
    },
    flush() {
      const isLetter = unfinished(rest) === rest.length
      return isLetter ? "" : this.end()
    },
    end() {
      const text = rest.length ? decode(rest) : ""
      rest = Buffer.alloc(0)
      return text
    },
  }
}
