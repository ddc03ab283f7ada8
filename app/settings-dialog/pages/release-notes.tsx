import { For, Show } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { Markdown } from "../../markdown/markdown.tsx"
import { Tag } from "../../ui/status/tag.tsx"
import en from "../CHANGELOG.en.md?raw"
import ru from "../CHANGELOG.ru.md?raw"
import { SettingsPage, SettingsSection } from "../page.tsx"
import { releaseHistory } from "../releases.ts"

export const CorvaneReleaseNotes = (props: { version: string | undefined }) => {
  const { t, localizedText } = useLanguage()
  return (
    <SettingsPage title={t("corvane.release.history")}>
      <For each={releaseHistory(localizedText({ en, ru })!)}>
        {({ title, version, body }) => (
          <SettingsSection
            title={
              <>
                <bdi>{version ? `v${version}` : title}</bdi>
                <Show when={version && version === props.version}>
                  <Tag>{t("corvane.release.installed")}</Tag>
                </Show>
              </>
            }
          >
            <Markdown text={body} />
          </SettingsSection>
        )}
      </For>
    </SettingsPage>
  )
}
