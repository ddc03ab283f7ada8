import { createCopy } from "../../ui/clipboard.ts"
import { IconButtonV2 } from "../../ui/controls/button.tsx"
import { useI18n } from "../../ui/i18n.tsx"
import { Icon, type SecondIconName } from "../../ui/icons/icon.tsx"
import { TooltipV2 } from "../../ui/overlays/tooltip.tsx"

/** A small button under a message. Pressing it moves neither the focus nor the selection. */
export const MessageActionButton = (props: {
  icon: SecondIconName
  label: string
  disabled?: boolean | undefined
  onClick: () => void
}) => (
  <TooltipV2 value={props.label} placement="top" class="message-action">
    <IconButtonV2
      variant="ghost-muted"
      icon={<Icon name={props.icon === "copy" ? "outline-copy" : props.icon} size="small" />}
      aria-label={props.label}
      disabled={props.disabled}
      onMouseDown={(event: MouseEvent) => event.preventDefault()}
      onClick={() => props.onClick()}
    />
  </TooltipV2>
)

/** `text` is read at the click. */
export const CopyButton = (props: { label: string; text: () => string }) => {
  const ui = useI18n()
  const { copied, copy } = createCopy()
  return (
    <MessageActionButton
      icon={copied() ? "check" : "copy"}
      label={copied() ? ui.t("ui.message.copied") : props.label}
      onClick={() => void copy(props.text())}
    />
  )
}
