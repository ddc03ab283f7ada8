import { pathExtensions, pathFileNamePrefixes, pathFileNames } from "./path-names.ts"
import { webAddress } from "./studio-images.ts"

/** What a piece of inline code looks like. */
export const inlineCodeKind = (text: string): "url" | "path" | undefined => {
  if (/^https?:\/\//i.test(text)) return "url"
  const isOtherScheme = /^[a-z][a-z\d+.-]*:\/\//i.test(text)
  const isCommand = /^\/(?:[a-z][a-z\d-]*)?$/i.test(text)
  if (isOtherScheme || isCommand || /[\s()[\]{}*+=<>|&^"';]/.test(text)) return undefined
  return /[/\\]/.test(text) || isFileName(text.toLowerCase()) ? "path" : undefined
}

const isFileName = (name: string) => {
  const parts = name.split(".")
  if (pathFileNames.has(name)) return true
  return parts.length > 1 && (pathExtensions.has(parts.at(-1)!) || pathFileNamePrefixes.has(parts[0]!))
}

/** The web address that inline code holds, less the sentence's punctuation. */
export const codeAddress = (text: string): string | undefined => {
  const trimmed = text.trim()
  let end = trimmed.length
  while (end && "),.;!?".includes(trimmed[end - 1]!)) end--
  const address = trimmed.slice(0, end)
  return webAddress.test(address) ? URL.parse(address)?.href : undefined
}

/** Whether it is worth asking the host if inline code names a file. */
export const mayNameFile = (text: string): boolean => {
  const path = text.replace(/:\d+(?::\d+)?$/, "")
  return inlineCodeKind(path) === "path" || /^(?:[a-z]:[/\\]|\/|\\\\)|[/\\]$/i.test(path)
}
