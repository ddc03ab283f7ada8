import { doubleByteEncoding } from "../runtime/double-byte.ts"

const text = (bytes: Uint8Array, start: number, end: number) => String.fromCharCode(...bytes.subarray(start, end))

const signatures: ReadonlyArray<readonly [string, string]> = [
  ["\x89PNG\r\n\x1a\n", "image/png"],
  ["\xff\xd8\xff", "image/jpeg"],
  ["GIF8", "image/gif"],
  ["%PDF-", "application/pdf"],
]

/** The type that an attachment's first bytes show, whatever its name says. */
export const sniffAttachmentMime = (bytes: Uint8Array, fallback: string): string => {
  const head = text(bytes, 0, 12)
  const known = signatures.find(([signature]) => head.startsWith(signature))
  if (known) return known[1]
  if (/^BM.{4}\0{4}/s.test(head)) return "image/bmp" // the two letters alone begin many a text
  if (head.startsWith("RIFF") && head.slice(8) === "WEBP") return "image/webp"
  // its mark may stand behind other bytes; without it providers refuse the request, and with it the whole conversation
  const isNoPdf = fallback === "application/pdf" && !text(bytes, 0, 1024).includes("%PDF-")
  return isNoPdf ? "application/octet-stream" : fallback
}

/** That of a text in UTF-16, as some programs of Windows write it. */
export const markedEncoding = (bytes: Uint8Array): string | undefined => {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return "utf-16le"
  return bytes[0] === 0xfe && bytes[1] === 0xff ? "utf-16be" : undefined
}

/** Nothing for what is no text. `guess` names an older encoding, which only the text itself gives away. */
export const decodeText = (bytes: Uint8Array): { readonly text: string; readonly guess?: string } | undefined => {
  const mark = markedEncoding(bytes)
  if (mark) return { text: new TextDecoder(mark).decode(bytes) }
  if (bytes.includes(0)) return undefined
  const text = new TextDecoder().decode(bytes)
  const count = (letters: RegExp) => text.match(letters)?.length ?? 0
  const broken = count(/\ufffd/g)
  // a few broken letters among sound ones are damage, not another encoding
  if (!broken || count(/[^\0-\x7f\ufffd]/g) > broken) return { text }
  const inEncoding = (guess: string) => ({ text: new TextDecoder(guess).decode(bytes), guess })
  const eastern = doubleByteEncoding(bytes)
  if (eastern) return inEncoding(eastern)
  // Cyrillic words are made of such letters; in Western ones they stand alone
  const isCyrillic = /[\xc0-\xff]{3}/.test(Buffer.from(bytes).toString("latin1"))
  if (!isCyrillic) return inEncoding("windows-1252")
  const windows = inEncoding("windows-1251")
  const other = inEncoding("koi8-r")
  const letters = ({ text }: { readonly text: string }, range: RegExp) => text.match(range)?.length ?? 0
  // capitals and small letters have each other's places in the two; but a text may be all in capitals
  const isTurned = letters(windows, /[А-Я]/g) > letters(windows, /[а-я]/g)
  const frequent = /[оеаинтсрвл]/gi
  return isTurned && letters(other, frequent) > letters(windows, frequent) ? other : windows
}
