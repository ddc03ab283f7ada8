import { Show } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { usePelkPages } from "../../platform/pelk-pages.ts"
import { ExternalLink } from "../../shell/external-link.tsx"
import type { CreditsState } from "../credits.ts"

export const CorvaneAccountCredits = (props: { credits: { state: CreditsState } }) => {
  const { t, plural, intl } = useLanguage()
  const pages = usePelkPages()
  const data = () => props.credits.state.data
  const number = (value: number) => value.toLocaleString(intl())

  const balance = () => {
    const { left, total } = data() ?? {}
    if (left === undefined) return undefined
    const unit =
      total === undefined
        ? plural("corvane.account.creditsUnit", left, { count: "" }).trim()
        : plural("corvane.account.creditsOfTotal", total, { count: number(total) })
    return {
      left,
      unit,
      spent: total === undefined ? undefined : Math.max(0, total - left),
      share: total ? { percent: Math.min(100, Math.round((left / total) * 100)) } : undefined,
    }
  }

  const used = () => {
    const spent = balance()?.spent
    if (spent !== undefined) return plural("corvane.account.spent", spent, { count: number(spent) })
    const plan = data()?.plan
    return plan && t("corvane.account.planName", { plan })
  }

  return (
    <div class="corvane-credits-card" role="status">
      <Show
        when={balance()}
        fallback={<p>{t(props.credits.state.loading ? "common.loading" : "corvane.account.creditsUnavailable")}</p>}
      >
        {(known) => (
          <p class="corvane-credits-left">
            <strong>{number(known().left)}</strong> {known().unit}
          </p>
        )}
      </Show>
      <Show when={balance()?.share}>
        {(share) => (
          <>
            <span class="corvane-credits-pct">{t("corvane.account.creditsPercent", share())}</span>
            <div
              class="corvane-credit-meter"
              role="meter"
              aria-label={t("corvane.account.credits")}
              aria-valuemin={0}
              aria-valuemax={100}
              aria-valuenow={share().percent}
            >
              <span style={{ width: `${share().percent}%` }} />
            </div>
          </>
        )}
      </Show>
      <footer>
        <span>{used()}</span>
        <Show when={pages()?.subscription}>
          {(url) => (
            <ExternalLink class="corvane-account-subscription" href={url()}>
              {t("corvane.account.manageSubscription")}
              <span aria-hidden="true">→</span>
            </ExternalLink>
          )}
        </Show>
      </footer>
    </div>
  )
}
