import { For, Show } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { Markdown } from "../../markdown/markdown.tsx"
import { Tag } from "../../ui/status/tag.tsx"
import changelog from "../CHANGELOG.md?raw"
import { SettingsPage, SettingsSection } from "../page.tsx"
import { releaseHistory } from "../releases.ts"

const history = releaseHistory(changelog)

export const CorvaneReleaseNotes = (props: { version: string | undefined }) => {
  const { t } = useLanguage()
  return (
    <SettingsPage title={t("corvane.release.history")}>
      <For each={history}>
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
