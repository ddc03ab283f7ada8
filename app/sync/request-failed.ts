import { useLanguage } from "../i18n/language.tsx"
import { showToast } from "../ui/overlays/toast.tsx"
import { formatServerError } from "./error-text.ts"

/** Gives the function that tells the user of a failed request, with its reason where there is one. */
export const useRequestFailed = () => {
  const { t } = useLanguage()
  return (error?: unknown): undefined => {
    const title = t("common.requestFailed")
    showToast({
      variant: "error",
      title,
      description: error === undefined ? undefined : formatServerError(error, t, title),
    })
    return undefined
  }
}
