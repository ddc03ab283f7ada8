// Stand-in until F10
import { children, type JSX, type ParentProps } from "solid-js"

export const TerminalProvider = (props: ParentProps): JSX.Element =>
  children(() => props.children) as unknown as JSX.Element
