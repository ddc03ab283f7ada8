// Reading a tool call. While the model writes one its input is incomplete, and a plug-in may put anything there.
import type { Part, Refusal, ToolPart, ToolState } from "../../../../contract/message.ts"
import { isRecord } from "../../../../contract/record.ts"
import { toolDoes, toolNature, type ToolKind } from "../../../../contract/tools.ts"

export type Fields = Readonly<Record<string, unknown>>
export type ToolStatus = ToolState["status"]

const noFields: Fields = {}
export const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : noFields)
/** Empty for anything but a text. */
export const textOf = (value: unknown): string => (typeof value === "string" ? value : "")
export const listOf = (value: unknown): ReadonlyArray<unknown> => (Array.isArray(value) ? value : [])

export const metadataOf = (state: ToolState): Fields =>
  fieldsOf(state.status === "pending" ? undefined : state.metadata)
/** As it ran: a plug-in may have changed what the model said. */
export const inputOf = (state: ToolState): Fields => fieldsOf(metadataOf(state).ranWith ?? state.input)
export const errorOf = (state: ToolState): string => (state.status === "error" ? textOf(state.error) : "")
export const cleanError = (error: string): string => error.replace(/^Error:\s*/, "").trim()

export const isBusy = (status: ToolStatus | undefined): boolean => status === "pending" || status === "running"
export const isToolPart = (part: Part | undefined): part is ToolPart => part?.type === "tool"

const isCallThat =
  (...kinds: ToolKind[]) =>
  (part: Part | undefined): boolean =>
    isToolPart(part) && toolDoes(part.tool, ...kinds)
export const isActivityShell = isCallThat("run")
export const isExploreContextTool = isCallThat("look")
export const isFileChange = isCallThat("change")
/** What came back of it is worth reading: pages, pictures, or what another program has done. */
export const hasResult = ({ tool }: ToolPart): boolean =>
  !toolNature(tool) || toolDoes(tool, "run", "web", "watch", "operate")

/** While it ran, by the user or with its server. Of an order that may have been taken there is more to say than that. */
export const wasStopped = (state: ToolState): boolean =>
  state.status === "error" && metadataOf(state).interrupted === true && metadataOf(state).isOpenOrder !== true

export const refusalOf = (state: ToolState): Refusal | undefined =>
  state.status === "error" ? state.refusal : undefined
/** The user has said no, and the turn ended there. */
export const wasRejected = (state: ToolState): boolean =>
  ["rejected", "unasked", "dismissed"].includes(refusalOf(state) ?? "")

/** Also a command that was stopped or ran out of time, though it has an output. */
export const hasFailed = (state: ToolState): boolean =>
  (state.status === "error" && !refusalOf(state)) || metadataOf(state).interrupted === true

/** The file that an "edit" or a "write" works on, unless it has failed. */
export const fileActivityPath = (part: Part | undefined): string | undefined => {
  if (!isToolPart(part) || (part.tool !== "edit" && part.tool !== "write") || part.state.status === "error")
    return undefined
  const path = textOf(inputOf(part.state).filePath)
  return path.trim() ? path : undefined
}

const deletionOnly = ({ state }: ToolPart): boolean => {
  const { files, filediff } = metadataOf(state)
  if (listOf(files).length) return listOf(files).every((file) => fieldsOf(file).type === "delete")
  const { additions, deletions } = fieldsOf(filediff)
  return additions === 0 && typeof deletions === "number" && deletions > 0
}

/** Whether a card starts open, by the settings for commands and for changes. Nothing where its renderer decides. */
export const partDefaultOpen = (part: Part, shell = false, edit = false): boolean | undefined => {
  if (isActivityShell(part)) return shell
  return isToolPart(part) && isFileChange(part) ? edit && !deletionOnly(part) : undefined
}
