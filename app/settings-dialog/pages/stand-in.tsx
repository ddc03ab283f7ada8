import { useLanguage } from "../../i18n/language.tsx"
import type { TextKey } from "../../i18n/texts.ts"
import { SettingsNote, SettingsPage } from "../page.tsx"

export const PageNotBuilt = (props: { title: TextKey }) => {
  const { t } = useLanguage()
  return (
    <SettingsPage title={t(props.title)}>
      <SettingsNote>{t("settings.page.notBuilt")}</SettingsNote>
    </SettingsPage>
  )
}
