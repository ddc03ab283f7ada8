import { createMemo, For, Show } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { SidebarAction } from "../../navigation/action.tsx"
import { useCorvaneNavigation } from "../../navigation/navigation-context.ts"
import { failureText } from "../../navigation/studio/service.ts"
import { kindOf, type StudioDraft } from "../../navigation/studio/work.ts"
import { ButtonV2 } from "../../ui/controls/button.tsx"
import { Keyed } from "../../ui/keyed.tsx"
import { jobTitle, kindGlyph, StateMark } from "./marks.tsx"

/** The sidebar's list in the studio: unsent drafts, then the jobs, the newest first. */
export const CorvaneStudioHistory = (props: { compact: boolean }) => {
  const { t } = useLanguage()
  const { studio } = useCorvaneNavigation()
  const { history, more } = studio
  const jobs = createMemo(() => {
    const first = history.data()
    return first ? [...first.jobs, ...studio.recent()] : []
  })
  const isLoading = () => history.loading() || Boolean(more().loading)
  const isShown = (type: "draft" | "job", id: string) => {
    const page = studio.page()
    return page.type === type && page.id === id
  }
  const draftTitle = ({ prompt, source, kind }: StudioDraft) =>
    prompt.trim() || source?.title || t(kind === "video" ? "corvane.studio.newVideo" : "corvane.nav.draft")

  const note = () => {
    if (history.loading() && !jobs().length) return t("corvane.studio.loading")
    const failure = history.failure()
    if (failure) return failureText({ ok: false, status: failure.status }, t)
    return !jobs().length && !studio.drafts().length && t("corvane.studio.historyEmpty")
  }

  return (
    <Show when={!props.compact && studio.site()}>
      <section class="corvane-studio-history" aria-label={t("corvane.studio.history")}>
        <header>
          <h2 class="one-line">{t("corvane.studio.history")}</h2>
          <ButtonV2 variant="ghost-muted" size="small" disabled={isLoading()} onClick={studio.refresh}>
            {t("corvane.browser.refresh")}
          </ButtonV2>
        </header>
        <For each={studio.drafts()}>
          {(draft) => (
            <SidebarAction
              named
              icon={kindGlyph(draft.kind)}
              label={draftTitle(draft)}
              active={isShown("draft", draft.id)}
              onClick={() => studio.showDraft(draft.id)}
            />
          )}
        </For>
        <Note text={note()} />
        <Keyed each={jobs()} by={({ id }) => id}>
          {(job) => (
            <SidebarAction
              named
              icon={kindGlyph(kindOf(job()))}
              label={jobTitle(job(), t)}
              state={t(`corvane.studio.state.${studio.status(job())}`)}
              active={isShown("job", job().id)}
              onClick={() => studio.showJob(job().id)}
            >
              <StateMark state={studio.status(job())} />
            </SidebarAction>
          )}
        </Keyed>
        <Note text={more().error && t("common.requestFailed")} />
        <Show when={studio.hasMore()}>
          <SidebarAction
            icon="chevron-down"
            label={t("corvane.studio.older")}
            disabled={isLoading()}
            onClick={() => void studio.loadMore()}
          />
        </Show>
      </section>
    </Show>
  )
}

const Note = (props: { text: string | false | undefined }) => (
  <Show when={props.text}>
    <p data-slot="note" role="status">
      {props.text}
    </p>
  </Show>
)
