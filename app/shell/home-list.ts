// The projects of a server and their conversations, in the order in which people see them.
import { useQuery } from "@tanstack/solid-query"
import { createMemo } from "solid-js"
import { pathKey } from "../../contract/path-key.ts"
import type { Session } from "../../contract/session.ts"
import { useLayout } from "../state/layout.ts"
import { useServerSDK, useServerSync } from "../sync/contexts.ts"
import type { ListedProject } from "../sync/global.ts"
import {
  loadHomeSessionIndex,
  loadLegacyHomeSessions,
  type HomeSessionEvents,
  type HomeSessionIndex,
} from "../sync/home-sessions.ts"

export interface ProjectSessions {
  readonly project: ListedProject
  /** The last used ones first. */
  readonly sessions: ReadonlyArray<Session>
}

/** Of the active server. The sessions come a little later than the projects. */
export const useHomeList = () => {
  const layout = useLayout()
  const sdk = useServerSDK()
  const sync = useServerSync()
  const home = () => sync().homeSessions
  const index = useQuery(
    () => ({
      queryKey: home().indexKey,
      queryFn: async ({ signal }): Promise<HomeSessionIndex> => {
        const [{ eventSequence, complete }, { client, api, protocol }] = [home(), sdk()]
        const sequence = eventSequence()
        const loaded =
          (await protocol) === "v1"
            ? { sessions: await loadLegacyHomeSessions(client, signal), eventSequence: sequence }
            : await loadHomeSessionIndex(api.session.list, sequence, signal)
        complete(sequence)
        return loaded
      },
    }),
    () => home().cache,
  )
  const events = useQuery(
    () => ({
      queryKey: home().eventsKey,
      queryFn: (): HomeSessionEvents => ({ sequence: 0, entries: [] }),
      enabled: false,
    }),
    () => home().cache,
  )
  return createMemo((): ReadonlyArray<ProjectSessions> => {
    const known = home().sessions(index.isSuccess ? index.data : undefined, events.isSuccess ? events.data : undefined)
    const recent = known.toSorted((a, b) => b.time.updated - a.time.updated)
    const byProject = Map.groupBy(recent, ({ directory }) => pathKey(directory))
    return layout.projects
      .list()
      .map((project) => ({ project, sessions: byProject.get(pathKey(project.worktree)) ?? [] }))
  })
}
