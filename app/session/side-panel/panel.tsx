// Stand-in until F11
import { useLanguage } from "../../i18n/language.tsx"
import type { SessionPageState } from "../page-state.ts"
import type { SessionReview } from "../review.tsx"

export const SessionSidePanel = (_props: { page: SessionPageState; review: SessionReview }) => {
  const { t } = useLanguage()
  return (
    <aside id="review-panel" class="corvane-session-panel" aria-label={t("session.panel.reviewAndFiles")}>
      <p data-component="page-notice">{t("session.plain.panel")}</p>
    </aside>
  )
}
