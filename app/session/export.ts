import type { SessionID } from "../../contract/identifier.ts"
import { useLanguage } from "../i18n/language.tsx"
import { fetchSessionExport, downloadSessionExport, sessionExportFilename } from "../navigation/organization/export.ts"
import { useSDK } from "../sync/contexts.ts"
import { formatServerError } from "../sync/error-text.ts"
import { showToast } from "../ui/overlays/toast.tsx"

/** Saves a session with all its messages into the downloads, and says how that went. */
export const useSessionExport = () => {
  const sdk = useSDK()
  const { t } = useLanguage()
  return async function exportSession(sessionID: string): Promise<void> {
    try {
      const data = await fetchSessionExport({ sessionID: sessionID as SessionID, client: sdk().client })
      const filename = sessionExportFilename(data.info)
      downloadSessionExport(filename, data)
      showToast({
        variant: "success",
        icon: "circle-check",
        title: t("toast.session.export.success.title"),
        description: t("toast.session.export.success.description", { filename }),
      })
    } catch (error) {
      showToast({
        variant: "error",
        title: t("toast.session.export.failed.title"),
        description: formatServerError(error, t, t("toast.session.export.failed.description")),
      })
    }
  }
}
