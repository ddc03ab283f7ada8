import type { Component, ParentProps } from "solid-js"
import { Dynamic } from "solid-js/web"
import { createSimpleContext } from "./context.tsx"

// what the viewer takes is the business of the viewer and of who shows a file with it
type FileViewer = Component<Record<string, unknown>>

const context = createSimpleContext({
  name: "FileComponent",
  init:
    (props: ParentProps<{ component: FileViewer }>): FileViewer =>
    (file) => <Dynamic component={props.component} {...file} />,
})

/** Hands the file viewer to the components of the kit that show files. */
export const FileComponentProvider = context.provider
export const useFileComponent = context.use
