import { useLocation } from "@solidjs/router"
import { useServer } from "../client/server.ts"
import { useLanguage } from "../i18n/language.tsx"
import { currentRoute, type Tab } from "../state/tab-list.ts"
import { useTabs } from "../state/tabs.ts"
import { useCommand, type CommandOption } from "../settings/command.tsx"
import { useHomeList } from "./home-list.ts"
import { usePlatform } from "./platform/platform.ts"

/** Opens a folder that the user picks, with a new conversation in it. */
export const useOpenProject = () => {
  const [platform, servers, tabs, { t }] = [usePlatform(), useServer(), useTabs(), useLanguage()]
  return async () => {
    const picked = await platform.openDirectoryPickerDialog?.({ title: t("command.project.open") })
    const directory = Array.isArray(picked) ? picked[0] : picked
    if (!directory) return
    servers.projects.open(directory)
    servers.projects.touch(directory)
    await tabs.newDraft({ server: servers.key, directory })
  }
}

/** The commands of the window's menu that belong to no page. */
export const WindowCommands = () => {
  const [command, servers, tabs, { t }] = [useCommand(), useServer(), useTabs(), useLanguage()]
  const [location, list, openProject] = [useLocation(), useHomeList(), useOpenProject()]

  const place = () => {
    const route = currentRoute(location.pathname, location.search)
    const draft = tabs.store.find(
      (tab) => route.type === "draft" && tab.type === "draft" && tab.draftID === route.draftID,
    )
    const sessionId = route.type === "session" ? route.sessionId : undefined
    const project = list().findIndex(
      ({ project, sessions }) =>
        sessions.some(({ id }) => id === sessionId) ||
        (draft?.type === "draft" && draft.directory === project.worktree),
    )
    return { sessionId, project }
  }
  const openSession = (sessionId: string) => {
    const tab: Tab = tabs.addSessionTab({ server: servers.key, sessionId })
    tabs.select(tab)
  }
  const stepSession = (by: 1 | -1) => {
    const all = list().flatMap(({ sessions }) => sessions)
    const at = all.findIndex(({ id }) => id === place().sessionId)
    const next = at < 0 ? all.at(by === 1 ? 0 : -1) : all[at + by]
    if (next) openSession(next.id)
  }
  const stepProject = (by: 1 | -1) => {
    const at = place().project
    const next = at < 0 ? list().at(by === 1 ? 0 : -1) : list()[at + by]
    if (!next) return
    const [first] = next.sessions
    if (first) openSession(first.id)
    else void tabs.newDraft({ server: servers.key, directory: next.project.worktree })
  }

  command.register("window", (): CommandOption[] => [
    { id: "project.open", title: t("command.project.open"), keybind: "mod+o", onSelect: () => void openProject() },
    {
      ...{ id: "session.previous", title: t("command.session.previous"), keybind: "alt+arrowup" },
      onSelect: () => stepSession(-1),
    },
    {
      ...{ id: "session.next", title: t("command.session.next"), keybind: "alt+arrowdown" },
      onSelect: () => stepSession(1),
    },
    {
      ...{ id: "project.previous", title: t("command.project.previous"), keybind: "mod+alt+arrowup" },
      onSelect: () => stepProject(-1),
    },
    {
      ...{ id: "project.next", title: t("command.project.next"), keybind: "mod+alt+arrowdown" },
      onSelect: () => stepProject(1),
    },
  ])
  return null
}
