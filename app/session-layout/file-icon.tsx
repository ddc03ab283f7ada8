// Stand-in until F8
import { Icon$1 } from "../ui/icons/icon.tsx"

export const FileIcon = (props: { node: { path: string; type: "file" | "directory" }; expanded?: boolean }) => (
  <Icon$1 name={props.node.type === "directory" ? "folder" : "code-lines"} />
)
