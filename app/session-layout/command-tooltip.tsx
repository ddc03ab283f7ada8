import { Show, type ParentProps } from "solid-js"
import { useCommand } from "../settings/command.tsx"
import { Tooltip } from "../ui/overlays/tooltip.tsx"
import { Keybind } from "../ui/status/keybind.tsx"

/** Names a button, with the keys of the command that does the same. */
export const CommandTooltip = (props: ParentProps<{ command: string | undefined; label: string }>) => {
  const commands = useCommand()
  const keys = () => (props.command ? commands.keybindParts(props.command) : [])
  return (
    <Tooltip
      placement="bottom"
      value={
        <>
          {props.label}
          <Show when={keys().length}>
            <Keybind keys={keys()} />
          </Show>
        </>
      }
    >
      {props.children}
    </Tooltip>
  )
}
