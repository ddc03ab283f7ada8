import type { ComponentProps } from "solid-js"
import "./divider.css"

export const DividerV2 = (props: ComponentProps<"div">) => (
  <div role="separator" {...props} data-component="divider-v2" />
)
