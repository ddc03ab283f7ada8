import { shellWords } from "../../contract/bridge.ts"
import { useLanguage } from "../i18n/language.tsx"
import { usePlatform } from "../platform/platform.ts"
import type { PreviewSource } from "../state/browser-pages.ts"
import { showToast } from "../ui/overlays/toast.tsx"

/** Opens a page in the user's own browser, a project's page as the file that it is. */
export const useOpenOutside = () => {
  const { openExternal, openPath } = usePlatform()
  const { t } = useLanguage()
  const failed = ({ message }: Error) =>
    showToast({ variant: "error", title: t("common.requestFailed"), description: shellWords(message) })
  return (source: PreviewSource) => {
    if ("url" in source) openExternal?.(source.url)
    else openPath?.(`${source.directory}/${source.file}`).catch(failed)
  }
}
