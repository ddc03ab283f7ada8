import { For, Show } from "solid-js"
import { getFilename } from "../../../contract/file-name.ts"
import { PromptGitStatus } from "../../composer/project/git-status.tsx"
import { useLanguage } from "../../i18n/language.tsx"
import { Button } from "../../ui/controls/button.tsx"
import { Icon, type SecondIconName } from "../../ui/icons/icon.tsx"
import { Menu } from "../../ui/overlays/menu.tsx"

interface SelectorProps {
  value: string
  projectRoot: string
  workspaces: ReadonlyArray<string>
  branch: string | undefined
  onChange: (value: string) => void
  /** The menu has closed, with a pick or without. */
  onDone: () => void
}

/** In which worktree the session will run, and on which branch. */
export const PromptWorkspaceSelector = (props: SelectorProps) => {
  const { t } = useLanguage()
  const value = () => (props.value === props.projectRoot ? "main" : props.value)
  const trigger = (): { icon: SecondIconName; label: string } => {
    if (value() === "main") return { icon: "monitor", label: t("session.new.workspace.triggerLocal") }
    if (value() === "create") return { icon: "workspace-new", label: t("workspace.new") }
    return { icon: "workspace", label: getFilename(value()) }
  }
  let picked: string | undefined
  const onClosed = (event: Event) => {
    event.preventDefault()
    if (picked !== undefined) props.onChange(picked)
    picked = undefined
    props.onDone()
  }
  const Entry = (entry: { value: string; icon: SecondIconName; label: string }) => (
    <Menu.RadioItem value={entry.value} closeOnSelect onSelect={() => (picked = entry.value)}>
      <Icon name={entry.icon} />
      {entry.label}
    </Menu.RadioItem>
  )
  return (
    <>
      <Menu placement="bottom-start" gutter={4}>
        <Menu.Trigger as={Button} variant="ghost">
          <Icon name={trigger().icon} />
          <span>{trigger().label}</span>
          <Icon name="chevron-down" size="small" />
        </Menu.Trigger>
        <Menu.Portal>
          <Menu.Content onCloseAutoFocus={onClosed}>
            <Menu.RadioGroup value={value()}>
              <Menu.GroupLabel>{t("session.new.workspace.runIn")}</Menu.GroupLabel>
              <Entry value="main" icon="monitor" label={t("session.new.workspace.local")} />
              <Entry value="create" icon="workspace-new" label={t("workspace.new")} />
              <Show when={props.workspaces.length}>
                <Menu.Separator />
                <Menu.Sub>
                  <Menu.SubTrigger>{t("session.new.workspace.existing")}</Menu.SubTrigger>
                  <Menu.Portal>
                    <Menu.SubContent>
                      <For each={props.workspaces}>
                        {(path) => <Entry value={path} icon="workspace-isolated" label={getFilename(path)} />}
                      </For>
                    </Menu.SubContent>
                  </Menu.Portal>
                </Menu.Sub>
              </Show>
            </Menu.RadioGroup>
          </Menu.Content>
        </Menu.Portal>
      </Menu>
      <PromptGitStatus branch={props.branch} />
    </>
  )
}
