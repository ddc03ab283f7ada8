// Plain pieces in place of those that aren't built yet.
import { useLanguage } from "../i18n/language.tsx"
import { showToast } from "../ui/overlays/toast.tsx"

export const useNotBuilt = () => {
  const { t } = useLanguage()
  return (): void => void showToast({ title: t("common.notBuilt") })
}
