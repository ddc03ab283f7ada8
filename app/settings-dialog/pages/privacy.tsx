import { For } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { ExternalLink } from "../../shell/external-link.tsx"
import { SettingsNote, SettingsPage, SettingsSection } from "../page.tsx"

export const SettingsPrivacy = () => {
  const { t } = useLanguage()
  const links = () =>
    [
      { text: t("corvane.legal.privacy"), address: t("corvane.legal.privacyUrl") },
      { text: t("corvane.legal.terms"), address: t("corvane.legal.termsUrl") },
    ].filter(({ address }) => address)
  return (
    <SettingsPage title={t("corvane.legal.documents")}>
      <SettingsSection>
        <For each={links()} fallback={<SettingsNote>{t("corvane.legal.none")}</SettingsNote>}>
          {(link) => (
            <SettingsNote>
              <ExternalLink href={link.address}>{link.text}</ExternalLink>
            </SettingsNote>
          )}
        </For>
      </SettingsSection>
    </SettingsPage>
  )
}
