// Plain pieces in place of those that aren't built yet. The state under them is the real one.
import { useSearchParams } from "@solidjs/router"
import { createMemo, For } from "solid-js"
import { useServer } from "../client/server.ts"
import { useLanguage } from "../i18n/language.tsx"
import { useLocal } from "../state/local.ts"
import { useTabs } from "../state/tabs.ts"
import { useSDK, useSync } from "../sync/contexts.ts"
import { sessionTitle } from "../sync/error-text.ts"
import { ButtonV2 } from "../ui/controls/button.tsx"
import { ProjectAvatar } from "../ui/icons/project-avatar.tsx"
import { useHomeList, type ProjectSessions } from "../shell/home-list.ts"
import { useOpenProject } from "../shell/window-commands.tsx"
import { Bench, PromptField, type Send } from "../composer/stand-in.tsx"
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
/** Makes the session when its first prompt is sent. */
export const NewSession = () => {
  const [tabs, local, sdk, sync, { t }] = [useTabs(), useLocal(), useSDK(), useSync(), useLanguage()]
  const [search] = useSearchParams<{ draftId: string }>()
  const send = async (prompt: Send) => {
    const { draftID, server, directory } = tabs.draft(search.draftId!)
    const { client } = sdk()
    const { data: session } = await client.session.create({ directory })
    try {
      await prompt(session.id)
    } catch (error) {
      await client.session.delete({ sessionID: session.id }).catch(() => {})
      throw error
    }
    sync().session.remember(session)
    local.session.promote(directory, session.id)
    await tabs.promoteDraft(draftID, { server, sessionId: session.id })
  }
  return (
    <section data-component="sheet" data-page="draft">
      <header>
        <h1>{t("command.session.new")}</h1>
        <small dir="ltr" translate="no">
          {sdk().directory}
        </small>
      </header>
      <Bench>
        <PromptField onSend={send} />
      </Bench>
    </section>
  )
}
