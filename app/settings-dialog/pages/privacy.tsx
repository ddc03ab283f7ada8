import { For } from "solid-js"
import { useLanguage, type Language } from "../../i18n/language.tsx"
import { ExternalLink } from "../../shell/external-link.tsx"
import { SettingsNote, SettingsPage, SettingsSection } from "../page.tsx"

/** None in a build without their addresses. */
export const legalDocuments = (t: Language["t"]) =>
  [
    { text: t("corvane.legal.privacy"), address: t("corvane.legal.privacyUrl") },
    { text: t("corvane.legal.terms"), address: t("corvane.legal.termsUrl") },
  ].filter(({ address }) => address)

export const SettingsPrivacy = () => {
  const { t } = useLanguage()
  return (
    <SettingsPage title={t("corvane.legal.documents")}>
      <SettingsSection>
        <For each={legalDocuments(t)}>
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
