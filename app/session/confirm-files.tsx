import { For } from "solid-js"
import { useLanguage } from "../i18n/language.tsx"
import { ConfirmDialog } from "../ui/overlays/confirm-dialog.tsx"
import { useDialog } from "../ui/overlays/dialog-stack.tsx"

/**
 * Gives a question with the list of files that commands have changed: what the user saved in them meanwhile goes back
 * with the turn.
 */
export const useConfirmFiles = () => {
  const { t } = useLanguage()
  const dialog = useDialog()
  return (files: ReadonlyArray<string>) =>
    new Promise<boolean>((answer) => {
      const confirm = () => {
        answer(true)
        dialog.close()
      }
      void dialog.show(
        () => (
          <ConfirmDialog
            title={t("session.revertFiles.title")}
            cancelLabel={t("common.cancel")}
            confirmLabel={t("session.revertFiles.confirm")}
            onConfirm={confirm}
          >
            <p>{t("session.revertFiles.body")}</p>
            <ul translate="no">
              <For each={files}>{(file) => <li>{file}</li>}</For>
            </ul>
          </ConfirmDialog>
        ),
        () => answer(false),
      )
    })
}
