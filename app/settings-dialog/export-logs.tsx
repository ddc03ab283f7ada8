import { Show } from "solid-js"
import { useLanguage } from "../i18n/language.tsx"
import { usePlatform } from "../platform/platform.ts"
import { useRequestFailed } from "../sync/request-failed.ts"
import { ButtonV2 } from "../ui/controls/button.tsx"

/** Nothing where the platform keeps no logs. */
export const ExportLogsButton = () => {
  const { t } = useLanguage()
  const { exportDebugLogs } = usePlatform()
  const requestFailed = useRequestFailed()
  const run = () => void exportDebugLogs?.().catch(requestFailed)
  return (
    <Show when={exportDebugLogs}>
      <ButtonV2 size="small" onClick={run}>
        {t("error.page.action.exportLogs")}
      </ButtonV2>
    </Show>
  )
}
