// How the files of a prompt are named and sorted for display.
import { bundledLanguagesInfo } from "shiki/langs"
import { getFilename } from "../../../contract/file-name.ts"
import type { FilePart } from "../../../contract/message.ts"

/** By id and by alias. Only the list is read: no grammar loads. */
export const LANGUAGE_NAMES: ReadonlyMap<string, string> = new Map(
  bundledLanguagesInfo.flatMap(({ id, aliases = [], name }) => [id, ...aliases].map((key) => [key, name] as const)),
)

export const typeLabel = (filename: string, mime: string, fallback: string): string => {
  if (mime === "application/pdf") return "PDF"
  const suffix = /.\.([^.]+)$/s.exec(getFilename(filename))?.[1]?.toLowerCase()
  return suffix ? (LANGUAGE_NAMES.get(suffix) ?? suffix.toUpperCase()) : fallback
}

/** A mention: it has a place in the message's text. */
export const inline = ({ source }: Pick<FilePart, "source">): boolean =>
  source?.text?.start !== undefined && source.text.end !== undefined

export const attached = (part: Pick<FilePart, "url" | "source">): boolean =>
  /^(?:data|blob):/.test(part.url) && !inline(part)

export const kind = ({ mime }: { mime: string }): "image" | "file" => (mime.startsWith("image/") ? "image" : "file")
