// The line notes of a message that is taken back: like its text they lie in the composer again, and on their lines.
import { batch } from "solid-js"
import type { Part } from "../../contract/message.ts"
import { linesFromSelection, readCommentMetadata } from "../state/comment-note.ts"
import type { useComments } from "../state/comments.ts"
import type { PromptStateValue } from "../state/prompt-state.ts"

/** A note that has come back keeps the identifier of its message's part. */
const isReturned = (id: string | undefined): id is string => id?.startsWith("prt_") === true

/** The notes of another message, which came back earlier, go. What the user has noted himself since stays. */
export const returnNotes = (
  parts: ReadonlyArray<Part>,
  { context }: Pick<PromptStateValue, "context">,
  comments: Pick<ReturnType<ReturnType<typeof useComments>["capture"]>, "add" | "remove" | "clearFocus">,
): void =>
  batch(() => {
    for (const { path, commentID } of [...context.items()]) {
      if (!isReturned(commentID)) continue
      context.removeComment(path, commentID)
      comments.remove(path, commentID)
    }
    for (const part of parts) {
      const note = part.type === "text" ? readCommentMetadata(part.metadata) : undefined
      if (!note) continue
      const { path, selection, comment, preview, origin, diffLines } = note
      const { id } = part
      context.add({
        ...{ type: "file", path, comment, commentID: id, preview, diffLines },
        ...(selection && { selection }),
        ...(origin && { commentOrigin: origin }),
      })
      if (!selection) continue
      comments.add({ id, file: path, comment, selection: linesFromSelection(selection, diffLines) })
    }
    comments.clearFocus()
  })
