// What the model reads for the files, folders and agents that a user puts into a prompt. The part itself stays as it was
// sent; what it stands for follows in a text part of its own.
import { Cause, Effect, Stream } from "effect"
import { fileURLToPath } from "node:url"
import type { MessageID } from "../../contract/identifier.ts"
import type { PromptPart } from "../../contract/message.ts"
import type { FSUtil } from "../runtime/file-system.ts"
import { errorMessage } from "../runtime/error.ts"
import { sniffAttachmentMime } from "./attachment.ts"
import type { Instruction } from "./instruction.ts"
import { settings } from "./settings.ts"

type FilePart = Extract<PromptPart, { type: "file" }>
type Files = FSUtil["Service"]

const note = (text: string, loaded?: string): PromptPart => ({
  type: "text",
  text,
  synthetic: true,
  ...(loaded !== undefined && { metadata: { loaded: [loaded] } }),
})
const isAttachment = (mime: string) => mime.startsWith("image/") || mime === "application/pdf"

export const resolveUserPart = Effect.fn("SessionPrompt.resolveUserPart")(function* (
  services: { readonly files: Files; readonly instructions: Instruction["Service"] },
  part: PromptPart,
  messageID: MessageID,
) {
  if (part.type === "agent")
    return [part, note(`The user wants the agent "${part.name}" to do this. Give it the work with the task tool.`)]
  if (part.type !== "file") return [part]
  const { protocol } = URL.parse(part.url) ?? {}
  const name = part.filename ?? part.url.slice(0, 200)
  if (protocol !== "file:" && protocol !== "data:") return [part, note(`${name} is not a file that can be read.`)]
  const read = protocol === "file:" ? readFile(services, part, messageID) : readData(part)
  return yield* Effect.catchCause(read, (cause) =>
    Effect.succeed([part, note(`${name} could not be read: ${errorMessage(Cause.squash(cause))}`)]),
  )
})

/** `fetch` reads every form of these addresses, but large ones slowly. */
const dataBytes = (url: string) => {
  const comma = url.indexOf(",")
  return url.slice(0, comma).endsWith(";base64") && !url.includes("%", comma)
    ? Effect.succeed(new Uint8Array(Buffer.from(url.slice(comma + 1), "base64")))
    : Effect.promise(async () => new Uint8Array(await (await fetch(url)).arrayBuffer()))
}

/** An attachment that came with the prompt. */
const readData = Effect.fnUntraced(function* (part: FilePart) {
  const bytes = yield* dataBytes(part.url)
  const mime = sniffAttachmentMime(bytes, part.mime)
  if (isAttachment(mime)) return [{ ...part, mime, url: dataURL(mime, bytes) }]
  const name = part.filename ?? "a file"
  if (isBinary(bytes)) return [part, note(`The user attached ${name}, a binary file of the type ${mime}.`)]
  return [part, note(`The user attached ${name}:\n${new TextDecoder().decode(bytes)}`)]
})

const readFile = Effect.fnUntraced(function* (
  { files, instructions }: { readonly files: Files; readonly instructions: Instruction["Service"] },
  part: FilePart,
  messageID: MessageID,
) {
  const url = new URL(part.url)
  const path = fileURLToPath(url)
  const { type, size } = yield* files.stat(path)
  if (type === "Directory") {
    const entries = yield* files.readDirectoryEntries(path)
    const names = entries.map(({ name, type }) => (type === "directory" ? `${name}/` : name)).toSorted()
    const shown = names.slice(0, settings.entriesShown)
    const more = names.length > shown.length ? `\n(and ${names.length - shown.length} more)` : ""
    return [part, note(`The folder ${path} holds:\n${shown.join("\n")}${more}`)]
  }
  const head = yield* firstBytes(files, path, settings.headBytes)
  const mime = sniffAttachmentMime(head, part.mime)
  if (isAttachment(mime))
    return size > settings.attachmentBytes
      ? [part, note(`${path} is too large to be attached.`)]
      : [{ ...part, mime, url: dataURL(mime, yield* files.readFile(path)) }]
  if (isBinary(head)) return [part, note(`${path} is a binary file of the type ${mime}.`)]

  const first = Math.max(1, Number(url.searchParams.get("start") ?? 1))
  const last = Number(url.searchParams.get("end") ?? Infinity)
  const { text, complete } = yield* readLines(files, path, first, last)
  const place = first > 1 || last < Infinity ? `${path}, lines ${first} to ${last < Infinity ? last : "the end"}` : path
  const rest = complete ? "" : "\n(The file goes on. Read the rest with the read tool if you need it.)"
  const nested = yield* instructions.resolve([], path, messageID)
  return [
    part,
    note(`The user refers to the file ${place}:\n${text}${rest}`),
    ...nested.map(({ content, filepath }) => note(content, filepath)),
  ]
})

const firstBytes = (files: Files, path: string, bytes: number) =>
  Stream.runFold(
    files.stream(path, { bytesToRead: bytes }),
    () => new Uint8Array(),
    (head, chunk) => Buffer.concat([head, chunk]),
  )

/** Reads no further than it shows. */
const readLines = Effect.fnUntraced(function* (files: Files, path: string, first: number, last: number) {
  const lines: string[] = []
  let number = 0
  let room = settings.charactersShown
  let complete = true
  yield* files.stream(path).pipe(
    Stream.decodeText(),
    Stream.splitLines,
    Stream.takeWhile((line) => {
      if (++number > last) return false
      if (number < first) return true
      complete = lines.length < settings.linesShown && line.length <= room
      if (lines.length < settings.linesShown) lines.push(line.slice(0, room))
      room -= line.length
      return complete
    }),
    Stream.runDrain,
  )
  return { text: lines.join("\n"), complete }
})

const isBinary = (bytes: Uint8Array) => bytes.subarray(0, settings.headBytes).includes(0)
const dataURL = (mime: string, bytes: Uint8Array) => `data:${mime};base64,${Buffer.from(bytes).toString("base64")}`
