import { Show } from "solid-js"
import { build } from "../../../contract/build.ts"
import { useLanguage } from "../../i18n/language.tsx"
import { usePlatform } from "../../platform/platform.ts"
import { Button } from "../../ui/controls/button.tsx"
import { SettingsList, SettingsRow } from "../../ui/layout/settings-list.tsx"
import { SettingsNote, SettingsSection } from "../page.tsx"
import { createAsked } from "./asked.ts"

export const GithubSection = (props: { directory: string | undefined }) => {
  const { t } = useLanguage()
  const platform = usePlatform()
  const manual: string = build.addresses.githubSignInManual
  const repository = createAsked(
    () => (props.directory ? platform.githubRepository?.(props.directory) : undefined),
    null,
  )
  const title = () =>
    repository.loading()
      ? t("common.loading")
      : (repository.answer()?.replace("https://github.com/", "") ?? t("corvane.github.noOrigin"))
  return (
    <SettingsSection title="GitHub" label="GitHub" component="integrations-section">
      <SettingsNote>{t("corvane.github.description")}</SettingsNote>
      <SettingsList>
        <SettingsRow title={title()}>
          <div data-slot="integrations-buttons">
            <Show when={repository.answer()}>
              {(address) => (
                <Button size="small" onClick={() => platform.openExternal?.(address())}>
                  {t("corvane.github.open")}
                </Button>
              )}
            </Show>
            <Button size="small" onClick={repository.refresh}>
              {t("corvane.browser.refresh")}
            </Button>
            <Show when={manual}>
              <Button size="small" onClick={() => platform.openExternal?.(manual)}>
                {t("corvane.github.signInHelp")}
              </Button>
            </Show>
          </div>
        </SettingsRow>
      </SettingsList>
    </SettingsSection>
  )
}
