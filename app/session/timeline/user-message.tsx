// Stand-in until F6
import type { Part, UserMessage } from "../../../contract/message.ts"
import type { MessageActions } from "./view.ts"
import type { MessageComment } from "./rows/comment.ts"

export const Message = (props: {
  message: UserMessage
  parts: ReadonlyArray<Part>
  actions: MessageActions
  comments: ReadonlyArray<MessageComment>
}) => (
  <p data-component="plain-user-message" dir="auto" translate="no">
    {props.parts.flatMap((part) => (part.type === "text" && !part.synthetic ? [part.text] : [])).join("\n")}
  </p>
)
