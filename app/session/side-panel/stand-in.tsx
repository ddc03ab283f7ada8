import { useLanguage } from "../../i18n/language.tsx"
import { EmptyState } from "../../review/panels/empty-states.tsx"

// Stand-in until G10
export const SessionPreviewTab = (_props: { owner: string; active: boolean; resizing: boolean }) => {
  const { t } = useLanguage()
  return <EmptyState description={t("prompt.notBuilt")} />
}
export const OpenInAppV2 = (_props: { directory: string }) => null
