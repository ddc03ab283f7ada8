import type { ComponentProps } from "solid-js"
import "./column.css"

/** Header, rows, docks and composer all stand in it: so they share one text edge. Signs hang `--hang` before that. */
export const Column = (props: ComponentProps<"div">) => <div {...props} data-component="column" />
