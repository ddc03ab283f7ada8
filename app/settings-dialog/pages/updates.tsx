import { Show } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { usePlatform } from "../../platform/platform.ts"
import { useReportProblem } from "../../report/open.tsx"
import { useSettings } from "../../settings/settings.tsx"
import { useUpdaterAction } from "../../shell/updater-status.tsx"
import { Button } from "../../ui/controls/button.tsx"
import { SettingsList, SettingsRow } from "../../ui/layout/settings-list.tsx"
import { ExportLogsButton } from "../export-logs.tsx"
import { SettingsPage, SettingsSwitchRow } from "../page.tsx"

export const SettingsUpdates = (props: { onReleaseHistory: () => void }) => {
  const { t } = useLanguage()
  const { general } = useSettings()
  const platform = usePlatform()
  const report = useReportProblem()
  const update = useUpdaterAction()
  return (
    <SettingsPage title={t("settings.general.section.updates")}>
      <SettingsList>
        <SettingsRow
          title={t("settings.updates.row.check.title")}
          description={<span role="status">{update.feedback() ?? t("settings.updates.row.check.description")}</span>}
        >
          <Button
            size="small"
            data-action="settings-updates-check"
            disabled={!update.action().run}
            onClick={() => void update.run()}
          >
            {update.label()}
          </Button>
        </SettingsRow>
        <SettingsSwitchRow
          title={t("settings.general.row.releaseNotes.title")}
          description={t("settings.general.row.releaseNotes.description")}
          action="settings-release-notes"
          checked={general.releaseNotes()}
          onChange={general.setReleaseNotes}
        />
        <SettingsRow title={t("corvane.release.history")} description={t("corvane.release.historyDescription")}>
          <Button size="small" onClick={() => props.onReleaseHistory()}>
            {t("corvane.release.historyAction")}
          </Button>
        </SettingsRow>
        <Show when={platform.submitBugReport}>
          <SettingsRow title={t("corvane.report.title")} description={t("corvane.report.settingsDescription")}>
            <Button size="small" onClick={() => void report()}>
              {t("corvane.report.settingsAction")}
            </Button>
          </SettingsRow>
        </Show>
        <Show when={platform.exportDebugLogs}>
          <SettingsRow title={t("corvane.update.logs")} description={t("corvane.update.logsDescription")}>
            <ExportLogsButton />
          </SettingsRow>
        </Show>
      </SettingsList>
    </SettingsPage>
  )
}
