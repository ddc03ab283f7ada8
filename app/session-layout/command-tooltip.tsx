import { Show, type ParentProps } from "solid-js"
import { useCommand } from "../settings/command.tsx"
import { TooltipV2 } from "../ui/overlays/tooltip.tsx"
import { KeybindV2 } from "../ui/status/keybind.tsx"

/** Names a button, with the keys of the command that does the same. */
export const CommandTooltip = (props: ParentProps<{ command: string | undefined; label: string }>) => {
  const commands = useCommand()
  const keys = () => (props.command ? commands.keybindParts(props.command) : [])
  return (
    <TooltipV2
      placement="bottom"
      value={
        <>
          {props.label}
          <Show when={keys().length}>
            <KeybindV2 keys={keys()} />
          </Show>
        </>
      }
    >
      {props.children}
    </TooltipV2>
  )
}
