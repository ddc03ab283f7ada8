// Plain pieces in place of those that aren't built yet. The state under them is the real one.
import { For, onMount, type JSX } from "solid-js"
import type { StrategyRequest } from "../../contract/strategy.ts"
import { useLanguage } from "../i18n/language.tsx"
import { IconButtonV2 } from "../ui/controls/button.tsx"
import { useI18n } from "../ui/i18n.tsx"
import { Icon, Icon$1, type FirstIconName } from "../ui/icons/icon.tsx"
import { useDialog } from "../ui/overlays/dialog-stack.tsx"
import { MenuV2 } from "../ui/overlays/menu.tsx"
import { showToast } from "../ui/overlays/toast.tsx"
import { createMenuActions } from "./menu-search.ts"
import "./stand-in.css"

export const useNotBuilt = () => {
  const { t } = useLanguage()
  return () => void showToast({ title: t("prompt.notBuilt") })
}

/** For a dialog: it says so, and closes. */
export const NotBuilt = () => {
  const dialog = useDialog()
  const tell = useNotBuilt()
  onMount(() => {
    tell()
    setTimeout(dialog.close)
  })
  return null
}

// Stand-in until G10
export const startWorkbookWorker = (): Worker => {
  throw new Error("The worker that reads spreadsheets isn't built yet")
}

// Stand-in until G11
export const CorvaneFeedbackDialog = NotBuilt
export const DialogCorvaneStrategies = (_props: {
  initial: StrategyRequest | undefined
  initialPath: string | undefined
  canEdit: boolean
  workspace: unknown
  openProject: (directory?: string) => void
  select: (request: StrategyRequest | undefined) => void
}) => <NotBuilt />

export interface QuickItem {
  icon: FirstIconName
  title: string
  hint?: string
  shortcut?: string
  select?: () => void
  submenu?: () => JSX.Element
}
export const CorvaneComposerMenu = (props: { additions: QuickItem[]; commands: QuickItem[] }) => {
  const text = useI18n()
  const menu = createMenuActions()
  const Items = (group: { items: QuickItem[] }) => (
    <For each={group.items.filter(({ select }) => select)}>
      {({ icon, title, shortcut, select }) => (
        <MenuV2.Item shortcut={shortcut && <kbd>{shortcut}</kbd>} onSelect={() => menu.run(select!)}>
          <Icon$1 name={icon} size="small" />
          {title}
        </MenuV2.Item>
      )}
    </For>
  )
  return (
    <MenuV2 modal={false} placement="top-start" gutter={6} onOpenChange={menu.onOpenChange}>
      <MenuV2.Trigger
        as={IconButtonV2}
        variant="ghost"
        icon={<Icon name="plus" />}
        data-action="prompt-tools"
        aria-label={text.t("ui.promptInput.add")}
      />
      <MenuV2.Portal>
        <MenuV2.Content<"div"> ref={menu.ref} onCloseAutoFocus={menu.onCloseAutoFocus}>
          <Items items={props.additions} />
          <MenuV2.Separator />
          <Items items={props.commands} />
        </MenuV2.Content>
      </MenuV2.Portal>
    </MenuV2>
  )
}
