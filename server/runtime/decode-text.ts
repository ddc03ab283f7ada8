import { doubleByteEncoding } from "./double-byte.ts"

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
