import type { Part } from "../../../../contract/message.ts"
import { parseCommentNote, readCommentMetadata } from "../../../state/comment-note.ts"

/** A remark on lines of a file that was sent along with a prompt. */
export interface MessageComment {
  readonly path: string
  readonly comment: string
  /** Absent: it is about the whole file. */
  readonly selection?: { readonly startLine: number; readonly endLine: number } | undefined
}

export const MessageComment = {
  fromPart(part: Part): MessageComment | undefined {
    if (part.type !== "text" || !part.synthetic) return undefined
    const read = readCommentMetadata(part.metadata) ?? parseCommentNote(part.text)
    if (!read) return undefined
    const { path, comment, selection } = read
    return { path, comment, selection: selection && { startLine: selection.startLine, endLine: selection.endLine } }
  },
}
