import { createSignal, For, Show } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { Checkbox } from "../../ui/controls/checkbox.tsx"
import { createGrowingCount } from "../../ui/growing-count.ts"
import { ConfirmDialog } from "../../ui/overlays/confirm-dialog.tsx"
import { useDialog } from "../../ui/overlays/dialog-stack.tsx"
import { ASKED_FILES_PER_STEP } from "../settings.ts"
import "./confirm-files.css"

/**
 * Gives a question with the list of files that commands have changed: what the user saved in them meanwhile goes back
 * with the turn. Its answer is what he wants to keep, or nothing when he refuses.
 */
export const useConfirmFiles = () => {
  const { t } = useLanguage()
  const dialog = useDialog()
  return (files: ReadonlyArray<string>) =>
    new Promise<ReadonlyArray<string> | undefined>((answer) => {
      const [kept, setKept] = createSignal<ReadonlySet<string>>(new Set())
      const toggle = (changed: ReadonlyArray<string>, isTaken: boolean) =>
        setKept((kept) => (isTaken ? kept.difference(new Set(changed)) : kept.union(new Set(changed))))
      const confirm = () => {
        answer([...kept()])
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
            <Show when={files.length > 1}>
              <Checkbox
                checked={!kept().size}
                indeterminate={kept().size > 0 && kept().size < files.length}
                onChange={(isTaken) => toggle(files, isTaken)}
              >
                {t("session.files.all")}
              </Checkbox>
            </Show>
            <FileList files={files} isTaken={(file) => !kept().has(file)} onToggle={toggle} />
          </ConfirmDialog>
        ),
        () => answer(undefined),
      )
    })
}

/** A command may have changed thousands. */
const FileList = (props: {
  files: ReadonlyArray<string>
  isTaken: (file: string) => boolean
  onToggle: (files: ReadonlyArray<string>, isTaken: boolean) => void
}) => {
  const drawn = createGrowingCount(() => props.files.length, ASKED_FILES_PER_STEP)
  return (
    <ul data-component="confirm-files" translate="no">
      <For each={props.files.slice(0, drawn())}>
        {(file) => (
          <li>
            <Checkbox checked={props.isTaken(file)} onChange={(isTaken) => props.onToggle([file], isTaken)}>
              {file}
            </Checkbox>
          </li>
        )}
      </For>
    </ul>
  )
}
