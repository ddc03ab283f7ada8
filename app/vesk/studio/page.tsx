import { createMemo, Match, Show, Switch } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { useCorvaneNavigation } from "../../navigation/navigation-context.ts"
import { CorvaneProductIcon } from "../../ui/icons/product-icon.tsx"
import { CorvaneCloudStudio } from "./cloud.tsx"
import { StudioDraftEditor } from "./editor.tsx"
import { StudioJobDetail } from "./job.tsx"
import "./page.css"

/** What the window shows in studio mode. */
export const CorvaneStudio = () => {
  const { t } = useLanguage()
  const { studio } = useCorvaneNavigation()
  const shown = createMemo(() => {
    const page = studio.page()
    if (page.type === "media") return { section: page.section }
    return page.type === "job" ? { job: page.id } : { draft: studio.drafts().find(({ id }) => id === page.id) }
  })
  return (
    <div class="corvane-studio-shell sheet">
      <Show when={studio.site() !== undefined}>
        <Switch>
          <Match when={!studio.site()}>
            <div class="corvane-studio-notice">
              <CorvaneProductIcon name="product-studio" />
              <h1>{t("corvane.integrations.studioAbsent")}</h1>
            </div>
          </Match>
          <Match when={shown().draft} keyed>
            {(draft) => <StudioDraftEditor draft={draft} />}
          </Match>
          <Match when={shown().job} keyed>
            {(id) => <StudioJobDetail id={id} />}
          </Match>
          <Match when={shown().section}>{(section) => <CorvaneCloudStudio section={section()} />}</Match>
        </Switch>
      </Show>
    </div>
  )
}
