// The sessions of a whole server, as the home page lists them.
import type { QueryClient } from "@tanstack/solid-query"
import { pathKey } from "../../contract/path-key.ts"
import type { Session } from "../../contract/session.ts"
import type { PageApi } from "../client/api.ts"
import type { ServerKey } from "../client/connection.ts"
import type { PageEvent } from "../client/event.ts"
import { trimSessions } from "./directory/trim.ts"

export interface HomeSessionIndex {
  readonly sessions: ReadonlyArray<Session>
  /** The last event that the list contains. */
  readonly eventSequence: number
}
/** Events that came after the list, or while it was loaded. */
export interface HomeSessionEvents {
  readonly sequence: number
  readonly entries: ReadonlyArray<{ readonly sequence: number; readonly event: PageEvent }>
}

export const homeSessionIndexKey = (server: ServerKey) => ["home", "session-index", server] as const
export const homeSessionEventsKey = (server: ServerKey) => ["home", "session-events", server] as const

export type HomeSessions = ReturnType<typeof createHomeSessionIndexCache>

/**
 * Keeps the list current from the first time that the home page has loaded it. That load begins with `eventSequence`,
 * gives the number along with the sessions, and calls `complete` with it.
 */
export const createHomeSessionIndexCache = (cache: QueryClient, server: ServerKey) => {
  const indexKey = homeSessionIndexKey(server)
  const eventsKey = homeSessionEventsKey(server)
  /** By the user, here: no older event brings them back. */
  const removed = new Set<string>()
  /** A list that is here already comes from an earlier context of the server. */
  let connected = cache.getQueryState(indexKey) !== undefined
  const events = () => cache.getQueryData<HomeSessionEvents>(eventsKey) ?? { sequence: 0, entries: [] }
  const setEvents = (next: HomeSessionEvents) => cache.setQueryData<HomeSessionEvents>(eventsKey, next)

  return {
    indexKey,
    eventsKey,
    cache,
    eventSequence: () => events().sequence,
    /** Settles when no load of the list is on its way. What starts projects waits for it: they would hold it up. */
    arrived: async (): Promise<void> =>
      void (await cache
        .getQueryCache()
        .find({ queryKey: indexKey })
        ?.promise?.catch(() => {})),
    complete(sequence: number) {
      const { entries, sequence: last } = events()
      setEvents({ sequence: last, entries: entries.filter((entry) => entry.sequence > sequence) })
    },
    sessions: (index: HomeSessionIndex | undefined, events: HomeSessionEvents | undefined): ReadonlyArray<Session> =>
      homeSessionIndexSessions(index, events).filter(({ id }) => !removed.has(id)),
    apply(event: PageEvent) {
      const state = cache.getQueryState<HomeSessionIndex>(indexKey)
      if (!state) return
      const sequence = events().sequence + 1
      const entries = [...events().entries, { sequence, event }]
      if (state.fetchStatus === "fetching") return void setEvents({ sequence, entries })
      if (state.data) {
        const sessions = homeSessionIndexSessions(state.data, { sequence, entries })
        cache.setQueryData<HomeSessionIndex>(indexKey, { sessions, eventSequence: sequence })
      }
      setEvents({ sequence, entries: [] })
    },
    remove(sessionID: string) {
      removed.add(sessionID)
      cache.setQueryData<HomeSessionIndex>(
        indexKey,
        (index) => index && { ...index, sessions: index.sessions.filter(({ id }) => id !== sessionID) },
      )
    },
    refresh(type: string) {
      const isBack = type === "server.connected" && connected
      connected ||= type === "server.connected"
      // the sessions of a folder that was found at another place have gone along
      const reloads = ["global.disposed", "project.updated", "session.moved", "session.next.moved"]
      if (!isBack && !reloads.includes(type)) return
      // a closed home page loads it when it opens
      cache.removeQueries({ queryKey: indexKey, type: "inactive" })
      void cache.invalidateQueries({ queryKey: indexKey })
    },
  }
}

export const homeSessionIndexSessions = (
  index: HomeSessionIndex | undefined,
  events: HomeSessionEvents | undefined,
): ReadonlyArray<Session> => {
  if (!index) return []
  const missing = (events?.entries ?? []).filter(({ sequence }) => sequence > index.eventSequence)
  return missing.reduce((sessions, { event }) => applyHomeSessionEvent(sessions, event), index.sessions)
}

/** For a list as `loadHomeSessions` gives it. */
export const applyHomeSessionEvent = (
  sessions: ReadonlyArray<Session>,
  { type, properties }: PageEvent,
  archived = false,
): ReadonlyArray<Session> => {
  const info: Session | undefined = properties.info
  const id = info?.id ?? properties.sessionID
  const index = sessions.findIndex((session) => session.id === id)
  if (type === "session.deleted" || info?.parentID || (info && isArchived(info) !== archived))
    return index === -1 ? sessions : sessions.toSpliced(index, 1)
  if (!info || (type !== "session.created" && type !== "session.updated")) return sessions
  return index === -1 ? [...sessions, info] : sessions.with(index, info)
}
const isArchived = (session?: Pick<Session, "time">) => typeof session?.time.archived === "number"

/** The server's sessions without a parent, either those in the archive or the others. */
export const loadHomeSessions = async (
  index: PageApi["session"]["index"],
  signal?: AbortSignal,
  archived = false,
): Promise<Session[]> => {
  const found = new Map<string, Session>()
  for (let cursor: string | undefined; ;) {
    const page = await index({ archived, cursor }, { signal })
    for (const session of page.data)
      if (!session.parentID && isArchived(session) === archived) found.set(session.id, session)
    if (!page.cursor) return [...found.values()]
    cursor = page.cursor
  }
}

/** The sessions that are worth showing, directory by directory. */
export const retainHomeSessions = (sessions: ReadonlyArray<Session>, limit: number, now = Date.now()): Session[] =>
  [...Map.groupBy(sessions, ({ directory }) => pathKey(directory)).values()].flatMap((own) =>
    trimSessions(own, { limit, waiting: {}, now }),
  )
