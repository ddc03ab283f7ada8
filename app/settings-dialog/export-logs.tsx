import { Show } from "solid-js"
import { useLanguage } from "../i18n/language.tsx"
import { usePlatform } from "../shell/platform/platform.ts"
import { ButtonV2 } from "../ui/controls/button.tsx"
import { showToast } from "../ui/overlays/toast.tsx"

/** Nothing where the platform keeps no logs. */
export const ExportLogsButton = () => {
  const { t } = useLanguage()
  const { exportDebugLogs } = usePlatform()
  const run = () => void exportDebugLogs?.().catch(() => showToast({ title: t("common.requestFailed") }))
  return (
    <Show when={exportDebugLogs}>
      <ButtonV2 size="small" onClick={run}>
        {t("error.page.action.exportLogs")}
      </ButtonV2>
    </Show>
  )
}
