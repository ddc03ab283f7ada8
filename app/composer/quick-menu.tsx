// The menu behind the composer's plus. The composer says what stands in it.
import { Index, Show, untrack, type JSX } from "solid-js"
import { useLanguage } from "../i18n/language.tsx"
import { IconButton } from "../ui/controls/button.tsx"
import { Icon, FirstIcon, type FirstIconName } from "../ui/icons/icon.tsx"
import { Menu } from "../ui/overlays/menu.tsx"
import { Hint } from "./editor/controls.tsx"
import { createMenuActions, type MenuActions } from "./menu-search.ts"
import "./quick-menu.css"

export interface QuickItem {
  icon: FirstIconName
  title: string
  hint?: string
  shortcut?: string
  /** A switch that is on. */
  checked?: boolean
  select?: () => void
  submenu?: (run: MenuActions["run"]) => JSX.Element
}

export const CorvaneComposerMenu = (props: { additions: QuickItem[]; commands: QuickItem[] }) => {
  const { t } = useLanguage()
  const menu = createMenuActions()
  return (
    <Menu placement="top-start" gutter={6} onOpenChange={menu.onOpenChange}>
      <Hint title={t("corvane.quick.title")}>
        <Menu.Trigger
          as={IconButton}
          variant="ghost"
          icon={<Icon name="plus" />}
          data-action="prompt-tools"
          data-tour="strategy-menu"
          aria-label={t("corvane.quick.title")}
        />
      </Hint>
      <Menu.Portal>
        <Menu.Content<"div"> class="corvane-quick-menu" ref={menu.ref} onCloseAutoFocus={menu.onCloseAutoFocus}>
          <Group label={t("corvane.quick.add")} items={props.additions} run={menu.run} />
          <Menu.Separator />
          <Group label={t("corvane.quick.commands")} items={props.commands} run={menu.run} />
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  )
}

// By position: the lists are made anew whenever something changes, and an open submenu must outlast that.
const Group = (props: { label: string; items: QuickItem[]; run: MenuActions["run"] }) => (
  <Menu.Group>
    <Menu.GroupLabel>{props.label}</Menu.GroupLabel>
    <Index each={props.items}>
      {(item) => (
        <Show
          when={item().submenu}
          fallback={
            <Menu.Item
              class="corvane-quick-item"
              textValue={item().title}
              shortcut={item().shortcut && <kbd>{item().shortcut}</kbd>}
              onSelect={() => item().select && props.run(item().select!)}
            >
              <Entry item={item()} />
            </Menu.Item>
          }
        >
          <Menu.Sub>
            <Menu.SubTrigger class="corvane-quick-item" textValue={item().title}>
              <Entry item={item()} />
            </Menu.SubTrigger>
            <Menu.Portal>
              <Menu.SubContent class="corvane-execution-menu">{untrack(item).submenu?.(props.run)}</Menu.SubContent>
            </Menu.Portal>
          </Menu.Sub>
        </Show>
      )}
    </Index>
  </Menu.Group>
)

const Entry = (props: { item: QuickItem }) => (
  <>
    <FirstIcon name={props.item.icon} size="small" />
    {props.item.title}
    <Show when={props.item.checked}>
      {" "}
      <FirstIcon name="check" size="small" />
    </Show>
    <Show when={props.item.hint}>
      {" "}
      <small>{props.item.hint}</small>
    </Show>
  </>
)
