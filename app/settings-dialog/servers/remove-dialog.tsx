import { useLanguage } from "../../i18n/language.tsx"
import { ConfirmDialog } from "../../ui/overlays/confirm-dialog.tsx"

/** Asks before texts are lost that nobody has sent. */
export const DialogRemoveServer = (props: { name: string; drafts: number; onConfirm: () => void }) => {
  const { t } = useLanguage()
  return (
    <ConfirmDialog
      title={t("dialog.server.delete.title", { name: props.name })}
      cancelLabel={t("common.cancel")}
      confirmLabel={t("dialog.server.menu.delete")}
      variant="danger"
      onConfirm={props.onConfirm}
    >
      <p>{t("dialog.server.delete.drafts", { count: props.drafts })}</p>
    </ConfirmDialog>
  )
}
