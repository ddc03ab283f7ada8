// Stand-in until F5
import { PromptField } from "./stand-in.tsx"

export const SessionPromptInput = (props: {
  sessionID: string | undefined
  /** Receives the editor. */
  ref: (element: HTMLElement) => void
  onSubmit: () => void
}) => <PromptField sessionID={props.sessionID} ref={props.ref} onSent={props.onSubmit} />
