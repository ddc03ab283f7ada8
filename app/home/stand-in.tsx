// Plain pieces in place of those that aren't built yet. The state under them is the real one.
import { useSearchParams } from "@solidjs/router"
import { createMemo, For, onMount } from "solid-js"
import { useServer } from "../client/server.ts"
import { useLanguage } from "../i18n/language.tsx"
import { useSessionKey } from "../session-layout/session-layout.ts"
import { useTabs } from "../state/tabs.ts"
import { useSDK } from "../sync/contexts.ts"
import { sessionTitle } from "../sync/error-text.ts"
import { ButtonV2 } from "../ui/controls/button.tsx"
import { ProjectAvatar } from "../ui/icons/project-avatar.tsx"
import { useHomeList, type ProjectSessions } from "../shell/home-list.ts"
import { useOpenProject } from "../shell/window-commands.tsx"
import { useComposerCommands } from "../composer/commands.ts"
import { PromptInputV2Composer } from "../composer/composer.tsx"
import { createPromptInputController } from "../composer/controls.ts"
import { usePromptInputV2Controller } from "../composer/wiring/controller.ts"
import { displayName, getProjectAvatarVariant } from "../state/projects.ts"
import "./stand-in.css"

// Stand-in until G7
export const NewHome = () => {
  const [servers, tabs, { t }] = [useServer(), useTabs(), useLanguage()]
  const [list, openProject] = [useHomeList(), useOpenProject()]
  const open = (sessionId: string) => tabs.select(tabs.addSessionTab({ server: servers.key, sessionId }))
  return (
    <section data-component="sheet" data-page="home">
      <div data-slot="head">
        <h1>{t("home.title")}</h1>
        <p>{t("home.description")}</p>
        <ButtonV2 size="large" icon="folder" onClick={() => void openProject()}>
          {t("home.project.add")}
        </ButtonV2>
      </div>
      {/* by their names: a press on a button isn't lost when a conversation goes on meanwhile */}
      <For each={list().map(({ project }) => project.worktree)} fallback={<p data-slot="empty">{t("home.empty")}</p>}>
        {(worktree) => {
          const entry = createMemo<ProjectSessions>(
            (last) => list().find(({ project }) => project.worktree === worktree) ?? last!,
          )
          const project = () => entry().project
          const titles = createMemo(() => new Map(entry().sessions.map(({ id, title }) => [id, title])))
          return (
            <section data-slot="project">
              <header>
                <ProjectAvatar
                  fallback={displayName(project())}
                  variant={getProjectAvatarVariant(project().icon?.color)}
                />
                <h2 translate="no">
                  {displayName(project())}
                  <small dir="ltr">{worktree}</small>
                </h2>
                <ButtonV2 icon="edit" onClick={() => void tabs.newDraft({ server: servers.key, directory: worktree })}>
                  {t("command.session.new")}
                </ButtonV2>
              </header>
              <For each={[...titles().keys()]}>
                {(id) => (
                  <button type="button" data-slot="session" translate="no" onClick={() => open(id)}>
                    {sessionTitle(titles().get(id))}
                  </button>
                )}
              </For>
            </section>
          )
        }}
      </For>
    </section>
  )
}

// Stand-in until G5
export const NewSession = () => {
  const sdk = useSDK()
  const { t } = useLanguage()
  const { sessionKey } = useSessionKey()
  const [search] = useSearchParams<{ draftId: string }>()
  const tabs = useTabs()
  const controls = createPromptInputController({ sessionKey, sessionID: () => undefined })
  const controller = usePromptInputV2Controller({
    get controls() {
      return controls()
    },
    get newSessionWorktree() {
      return tabs.draft(search.draftId!).worktree
    },
  })
  useComposerCommands()
  onMount(() => controller.restoreFocus())
  return (
    <section data-component="sheet" data-page="draft">
      <header>
        <h1>{t("command.session.new")}</h1>
        <small dir="ltr" translate="no">
          {sdk().directory}
        </small>
      </header>
      <div data-slot="welcome">
        <PromptInputV2Composer controller={controller} welcome />
      </div>
    </section>
  )
}
