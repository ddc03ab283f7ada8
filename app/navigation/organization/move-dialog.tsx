import { createSignal, untrack } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { SelectV2 } from "../../ui/controls/select.tsx"
import { ConfirmDialog } from "../../ui/overlays/confirm-dialog.tsx"
import { useDialog } from "../../ui/overlays/dialog-stack.tsx"
import type { ScopeProps } from "./dialogs.tsx"

export const DialogCorvaneMoveFolder = (props: ScopeProps & { id: string }) => {
  const { t } = useLanguage()
  const dialog = useDialog()
  const top = "root"
  const options = untrack(() => [
    { id: top, label: t("corvane.dialog.folder.root") },
    ...props.storage.folderOptions(props.project),
  ])
  const [choice, setChoice] = createSignal(untrack(() => props.storage.entry(props.project, props.id)?.folder) ?? top)
  const save = () => {
    props.storage.move(props.project, props.id, choice() === top ? undefined : choice())
    dialog.closeSelf()
  }
  return (
    <ConfirmDialog title={t("corvane.dialog.folder.move")} confirmLabel={t("common.save")} onConfirm={save}>
      <SelectV2
        aria-label={t("corvane.dialog.folder.choose")}
        options={options}
        current={options.find(({ id }) => id === choice())}
        value={({ id }) => id}
        label={({ label }) => label}
        onSelect={(option) => option && setChoice(option.id)}
      />
    </ConfirmDialog>
  )
}
