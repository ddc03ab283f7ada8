import { createEffect, createMemo, createSignal, on, Show } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { ButtonV2 } from "../../ui/controls/button.tsx"
import { Icon } from "../../ui/icons/icon.tsx"
import { Keyed } from "../../ui/keyed.tsx"
import { DockRowText, FoldingDock } from "./frame.tsx"

export interface RevertDockProps {
  /** The oldest first. */
  items: ReadonlyArray<{ readonly id: string; readonly text: string }>
  /** Files that have been changed since, and stayed. */
  kept: ReadonlyArray<string>
  /** The messages are taken back without their files. */
  filesStay: boolean
  restoring: string | undefined
  disabled: boolean
  onRestore: (id: string) => void
}

/** The user's messages that are taken back. */
export const SessionRevertDock = (props: RevertDockProps) => {
  const { t, plural } = useLanguage()
  const [collapsed, setCollapsed] = createSignal(true)
  const status = () => {
    if (props.filesStay) return t("session.revertDock.filesStay")
    return props.kept.length > 0 && plural("session.revertDock.kept", props.kept.length)
  }
  const shape = createMemo(() => `${props.items.length} ${props.items[0]?.id}`)
  createEffect(on(shape, () => setCollapsed(true)))
  return (
    <FoldingDock
      name="revert"
      icon={<Icon name="outline-reset" />}
      title={plural("session.revertDock.summary", props.items.length)}
      status={status()}
      preview={collapsed() && <bdi>{props.items[0]?.text}</bdi>}
      collapsed={collapsed()}
      onToggle={() => setCollapsed(!collapsed())}
      collapseLabel={t("session.revertDock.collapse")}
      expandLabel={t("session.revertDock.expand")}
    >
      <Keyed each={props.items} by={({ id }) => id}>
        {(item) => (
          <li>
            <DockRowText text={item().text} />
            <ButtonV2
              variant="ghost"
              size="small"
              disabled={props.disabled || props.restoring !== undefined}
              onClick={() => props.onRestore(item().id)}
            >
              {t("session.revertDock.restore")}
            </ButtonV2>
          </li>
        )}
      </Keyed>
      <Show when={props.kept.length}>
        <li>
          <DockRowText text={`${plural("session.revertDock.kept", props.kept.length)}: ${props.kept.join(", ")}`} />
        </li>
      </Show>
    </FoldingDock>
  )
}
