// An address at "localhost" means the computer that opens it, and not always the one where the agent works.
import { farPage } from "../client/connection.ts"
import { useLanguage } from "../i18n/language.tsx"
import { useServerSDK } from "../sync/contexts.ts"
import { showToast } from "../ui/overlays/toast.tsx"

export const useFarPage = () => {
  const serverSDK = useServerSDK()
  const { t } = useLanguage()
  const find = (url: unknown) => farPage(serverSDK().server, url)
  /** For a link that is being opened all the same: there may be a tunnel. */
  const tell = (url: unknown) => {
    const page = find(url)
    if (!page) return
    const hint = t("session.preview.openedHere.description", { name: page.name })
    showToast({
      title: t("session.preview.openedHere.title"),
      description: page.command ? `${hint}\n${page.command}` : hint,
    })
  }
  return { find, tell }
}
