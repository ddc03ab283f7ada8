import { createMemo, createSignal, For, Index, Show } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { useCorvaneNavigation } from "../../navigation/navigation-context.ts"
import { corvaneProjectName } from "../../state/projects/projects.ts"
import { SegmentedControlItemV2, SegmentedControlV2 } from "../../ui/controls/segmented-control.tsx"
import { barHeight, summarizeActivity, type ActivityDay } from "./activity-summary.ts"
import "./activity.css"

export const CorvaneAccountActivity = () => {
  const { t, plural, intl } = useLanguage()
  const names = (projects: ReadonlyArray<string>) =>
    projects.map((worktree) => corvaneProjectName({ worktree }, t("corvane.project.default"))).join(", ")
  const { data } = useCorvaneNavigation().sessions
  const [period, setPeriod] = createSignal(7)
  const [selected, select] = createSignal<number>()
  const summary = createMemo(() => summarizeActivity(data.activity(), period()))
  const current = () => summary().days.find(({ date }) => date === selected()) ?? summary().days.at(-1)!

  const dates = createMemo(() => new Intl.DateTimeFormat(intl(), { month: "short", day: "numeric" }))
  const number = (value: number) => value.toLocaleString(intl())
  const label = ({ date, dialogs }: ActivityDay) =>
    t("corvane.profile.day", { date: dates().format(date), count: number(dialogs) })
  const streak = (days: number) => plural("corvane.profile.streakDays", days, { count: number(days) })

  return (
    <section class="corvane-profile-activity" aria-label={t("corvane.profile.activity")}>
      <header>
        <h3>{t("corvane.profile.activity")}</h3>
        <SegmentedControlV2
          class="corvane-profile-periods"
          value={String(period())}
          onChange={(days) => setPeriod(Number(days))}
          onClick={() => select(undefined)}
        >
          <SegmentedControlItemV2 value="7">{t("corvane.profile.week")}</SegmentedControlItemV2>
          <SegmentedControlItemV2 value="30">{t("corvane.profile.month")}</SegmentedControlItemV2>
        </SegmentedControlV2>
      </header>
      <Show
        when={!data.loading() && !data.activityFailed()}
        fallback={<p role="status">{t(data.loading() ? "common.loading" : "common.requestFailed")}</p>}
      >
        <dl class="corvane-profile-metrics">
          <Metric term={t("corvane.profile.dialogs")} value={number(summary().dialogs)} />
          <Metric term={t("corvane.profile.folders")} value={number(summary().folders)} />
          <Metric term={t("corvane.profile.activeDays")} value={number(summary().activeDays)} />
          <Metric term={t("corvane.profile.streak")} value={streak(summary().streak)} />
        </dl>
        <div class="corvane-profile-chart-wrap">
          <div class="corvane-profile-chart">
            <Index each={summary().days}>
              {(day) => (
                <button
                  type="button"
                  title={label(day())}
                  aria-label={label(day())}
                  aria-pressed={day() === current()}
                  onClick={() => select(day().date)}
                >
                  <span
                    data-empty={!day().dialogs}
                    style={{ height: `${barHeight(day().dialogs, summary().high)}%` }}
                  />
                </button>
              )}
            </Index>
          </div>
          <div class="corvane-profile-axis">
            <For each={[0, Math.floor(period() / 2), -1]}>
              {(index) => <span>{dates().format(summary().days.at(index)?.date)}</span>}
            </For>
          </div>
        </div>
        <p class="corvane-profile-day-detail" role="status">
          <strong>{label(current())}</strong>
          <Show when={current().projects.length}>
            <span class="corvane-profile-day-projects one-line" title={names(current().projects)}>
              {names(current().projects.slice(0, 3))}
            </span>
          </Show>
        </p>
      </Show>
    </section>
  )
}

const Metric = (props: { term: string; value: string }) => (
  <div>
    <dt>{props.term}</dt>
    <dd>{props.value}</dd>
  </div>
)
