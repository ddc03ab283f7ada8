import { Show } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { usePlatform } from "../../platform/platform.ts"
import { useReportProblem } from "../../report/open.tsx"
import { useSettings } from "../../settings/settings.tsx"
import { useUpdaterAction } from "../../shell/updater-status.tsx"
import { ButtonV2 } from "../../ui/controls/button.tsx"
import { SettingsListV2, SettingsRowV2 } from "../../ui/layout/settings-list.tsx"
import { ExportLogsButton } from "../export-logs.tsx"
import { SettingsPage, SettingsSwitchRow } from "../page.tsx"

export const SettingsUpdatesV2 = (props: { onReleaseHistory: () => void }) => {
  const { t } = useLanguage()
  const { general } = useSettings()
  const platform = usePlatform()
  const report = useReportProblem()
  const update = useUpdaterAction()
  return (
    <SettingsPage title={t("settings.general.section.updates")}>
      <SettingsListV2>
        <SettingsRowV2
          title={t("settings.updates.row.check.title")}
          description={<span role="status">{update.feedback() ?? t("settings.updates.row.check.description")}</span>}
        >
          <ButtonV2
            size="small"
            data-action="settings-updates-check"
            disabled={!update.action().run}
            onClick={() => void update.run()}
          >
            {update.label()}
          </ButtonV2>
        </SettingsRowV2>
        <SettingsSwitchRow
          title={t("settings.general.row.releaseNotes.title")}
          description={t("settings.general.row.releaseNotes.description")}
          action="settings-release-notes"
          checked={general.releaseNotes()}
          onChange={general.setReleaseNotes}
        />
        <SettingsRowV2 title={t("corvane.release.history")} description={t("corvane.release.historyDescription")}>
          <ButtonV2 size="small" onClick={() => props.onReleaseHistory()}>
            {t("corvane.release.historyAction")}
          </ButtonV2>
        </SettingsRowV2>
        <Show when={platform.submitBugReport}>
          <SettingsRowV2 title={t("corvane.report.title")} description={t("corvane.report.settingsDescription")}>
            <ButtonV2 size="small" onClick={() => void report()}>
              {t("corvane.report.settingsAction")}
            </ButtonV2>
          </SettingsRowV2>
        </Show>
        <Show when={platform.exportDebugLogs}>
          <SettingsRowV2 title={t("corvane.update.logs")} description={t("corvane.update.logsDescription")}>
            <ExportLogsButton />
          </SettingsRowV2>
        </Show>
      </SettingsListV2>
    </SettingsPage>
  )
}
