// Plain pieces in place of those that aren't built yet.
import { useNavigate } from "@solidjs/router"
import { useLanguage } from "../i18n/language.tsx"
import { IconButton } from "../ui/controls/button.tsx"
import "./stand-in.css"

// Stand-in until G5
export const Titlebar = () => {
  const navigate = useNavigate()
  const { t } = useLanguage()
  return (
    <header data-component="bare-titlebar">
      <IconButton icon="arrow-left" variant="ghost" aria-label={t("home.title")} onClick={() => navigate("/")} />
      <div id="kestrune-titlebar-right" />
    </header>
  )
}
