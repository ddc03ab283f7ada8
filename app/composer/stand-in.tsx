// Plain pieces in place of those that aren't built yet. The state under them is the real one.
import { onMount } from "solid-js"
import { useLanguage } from "../i18n/language.tsx"
import { useDialog } from "../ui/overlays/dialog-stack.tsx"
import { showToast } from "../ui/overlays/toast.tsx"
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
