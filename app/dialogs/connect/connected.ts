import { useLanguage } from "../../i18n/language.tsx"
import { showToast } from "../../ui/overlays/toast.tsx"

/** Gives what tells the user that the provider of this name is connected. */
export const useConnectedToast = () => {
  const { t } = useLanguage()
  return (provider: string): void =>
    void showToast({
      variant: "success",
      icon: "circle-check",
      title: t("provider.connect.toast.connected.title", { provider }),
      description: t("provider.connect.toast.connected.description", { provider }),
    })
}
