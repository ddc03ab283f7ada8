import type { ComponentProps } from "solid-js"
import "./split-button.css"

/** A button that does one thing at once, joined to one that opens a menu with the others. */
export const SplitButton = (props: ComponentProps<"div">) => <div {...props} data-component="split-button-v2" />

export const SplitButtonAction = (props: ComponentProps<"button">) => (
  <button type="button" {...props} data-component="split-button-v2-action" />
)

export const SplitButtonMenuTrigger = (props: ComponentProps<"button">) => (
  <button type="button" {...props} data-component="split-button-v2-menu-trigger" />
)
