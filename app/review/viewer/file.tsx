// The one component that shows a text, a diff, a picture or a sound. It loads the widget: screens take it from
// `useFileComponent`, which fetches it at its first use.
import { untrack } from "solid-js"
import type { FileProps } from "../../ui/file-component.tsx"
import { FileMedia } from "./file-media.tsx"
import { Viewer } from "./viewer.tsx"

export const File = (props: FileProps) => (
  <FileMedia media={props.media} fallback={() => untrack(() => <Viewer {...props} />)} />
)
