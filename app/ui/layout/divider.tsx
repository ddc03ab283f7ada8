import type { ComponentProps } from "solid-js"
import "./divider.css"

export const Divider = (props: ComponentProps<"div">) => <div role="separator" {...props} data-component="divider-v2" />
