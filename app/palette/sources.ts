// Where both palettes take their commands and sessions from.
import { createMemo } from "solid-js"
import { ServerConnection } from "../client/connection.ts"
import { useLanguage } from "../i18n/language.tsx"
import { useCorvaneNavigation } from "../navigation/navigation-context.ts"
import { createRecordMaker } from "../navigation/sessions/records.ts"
import { commandPaletteOptions, useCommand } from "../settings/command.tsx"
import { corvaneProjectName, createProjectFinder } from "../state/projects/projects.ts"
import { sessionTitle } from "../sync/error-text.ts"
import { useGlobal } from "../sync/global.ts"
import { createCommandPaletteCommandEntry, type SessionEntry } from "./entries.ts"
import { SESSION_SEARCH_DELAY_MS } from "./settings.ts"

export const useCommandEntries = () => {
  const command = useCommand()
  const { t } = useLanguage()
  const entries = createMemo(() =>
    commandPaletteOptions(command.options).map((option) =>
      createCommandPaletteCommandEntry(option, t("palette.group.commands")),
    ),
  )
  return entries
}

/** The search rejects when the server fails, and when it is aborted. */
export const createServerSessionEntries = (connection: ServerConnection) => {
  const { sdk, sync, projects } = useGlobal().ensureServerCtx(connection)
  const { t } = useLanguage()
  const { organization } = useCorvaneNavigation()
  const server = ServerConnection.key(connection)

  return async (search: string, signal: AbortSignal, limit: number): Promise<SessionEntry[]> => {
    if (search) await new Promise((resolve) => setTimeout(resolve, SESSION_SEARCH_DELAY_MS))
    signal.throwIfAborted()
    const { data } = await sdk.api.session.list({ parentID: null, search, limit }, { signal })
    const sessions = data.filter(({ time }) => !time.archived)

    const recordOf = createRecordMaker({
      projects: projects.list(),
      known: sync.data.project,
      assignment: (id) => organization.assignment(server, id),
      nameOf: (project) =>
        project ? corvaneProjectName(project, t("corvane.project.default")) : t("corvane.project.none"),
    })
    const knownProject = createProjectFinder(sync.data.project)

    return sessions.map((session) => {
      const { assignedProject, listedProject, projectName } = recordOf(session)
      const project = assignedProject === null ? undefined : (listedProject ?? knownProject(session))
      return {
        type: "session",
        id: `session:${server}:${session.id}`,
        title: sessionTitle(session.title, t) || t("command.session.new"),
        description: projectName,
        category: t("home.sessions.search.sessions"),
        server,
        session,
        project,
      }
    })
  }
}
