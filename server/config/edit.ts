import { applyEdits, modify } from "jsonc-parser"
import { isDeepStrictEqual } from "node:util"
import { isRecord } from "./provider-options.ts"

type Fields = Readonly<Record<string, unknown>>

/** Entries that belong together: a new one leaves nothing of the old one behind. */
const isWhole = ([section, ...names]: ReadonlyArray<string>) =>
  (section === "provider" || section === "mcp") && names.length === 1

/** A patch made from the document as it was read must not put a key in the place of the reference to it. */
const keepReferences = (value: unknown, written: unknown, read: unknown): unknown => {
  if (isDeepStrictEqual(value, read)) return written
  if (!isRecord(value) || !isRecord(written) || !isRecord(read)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      key,
      key in written ? keepReferences(item, written[key], read[key]) : item,
    ]),
  )
}

const layout = (text: string) => {
  const indent = /\n([ \t]+)\S/.exec(text)?.[1] ?? "  "
  const eol = text.includes("\r\n") ? "\r\n" : "\n"
  return { insertSpaces: !indent.startsWith("\t"), tabSize: indent.length, eol }
}

/**
 * The text of a document with the values of a partial document in it; the same text when it has them already.
 * `written` is the value of the text, `read` the same with its references replaced.
 */
export const edit = (text: string, written: Fields, read: Fields, patch: Fields): string => {
  const formattingOptions = layout(text)
  const apply = (text: string, path: string[], value: unknown, written: unknown, read: unknown): string => {
    if (value === undefined || isDeepStrictEqual(value, read)) return text
    if (isRecord(value) && isRecord(written) && isRecord(read) && !isWhole(path))
      return Object.entries(value).reduce(
        (text, [key, item]) => apply(text, [...path, key], item, written[key], read[key]),
        text,
      )
    return applyEdits(text, modify(text, path, keepReferences(value, written, read), { formattingOptions }))
  }
  return apply(text, [], patch, written, read)
}
