// Archiving and deleting a session of the directory, and where the page goes then.
import { useNavigate, useParams } from "@solidjs/router"
import { batch, startTransition } from "solid-js"
import { base64Encode } from "../../contract/encode.ts"
import type { Session } from "../../contract/session.ts"
import { ServerConnection } from "../client/connection.ts"
import { showRequestFailure } from "../composer/send/failure.ts"
import { notifySessionTabsRemoved } from "../frame/tabs-removed.ts"
import { useLanguage } from "../i18n/language.tsx"
import { useCorvaneNavigation } from "../navigation/navigation-context.ts"
import { legacySessionHref, requireServerKey, sessionHref } from "../state/tab-list.ts"
import { useTabs } from "../state/tabs.ts"
import type { SessionCache } from "../sync/conversation/session-cache.ts"
import { useSDK, useServerSDK, useServerSync, useSync } from "../sync/contexts.ts"

/** Among the conversations that a user sees listed: the next one, else the one before. */
export const neighbourOf = (sessions: ReadonlyArray<Session>, id: string): string | undefined => {
  const listed = sessions.filter(({ parentID, time }) => !parentID && !time.archived)
  const index = listed.findIndex((session) => session.id === id)
  return index < 0 ? undefined : (listed[index + 1] ?? listed[index - 1])?.id
}

const withDescendants = (sessions: ReadonlyArray<Session>, id: string): string[] => {
  const found = new Set([id])
  for (const parent of found) for (const session of sessions) if (session.parentID === parent) found.add(session.id)
  return [...found]
}

export const useSessionArchive = () => {
  const params = useParams<{ id?: string; serverKey?: string }>()
  const navigate = useNavigate()
  const sdk = useSDK()
  const sync = useSync()
  const serverSDK = useServerSDK()
  const serverSync = useServerSync()
  const tabs = useTabs()
  const navigation = useCorvaneNavigation()
  const { t } = useLanguage()

  /** Settles when the page has left, if it showed that session. */
  const navigateAfterRemoval = async (sessionID: string, parentID?: string, nextSessionID?: string) => {
    if (params.id !== sessionID) return
    const { directory } = sdk()
    const server = params.serverKey && requireServerKey(params.serverKey)
    const id = parentID ?? nextSessionID
    if (server && !id) return void (await tabs.newDraft({ server, directory }))
    await startTransition(() =>
      navigate(
        server
          ? sessionHref(server, id!)
          : id
            ? legacySessionHref(directory, id)
            : `/${base64Encode(directory)}/session`,
      ),
    )
  }

  /** The neighbour is chosen before the request: the server's event may take the session off the list first. */
  const remove = async (
    session: Session,
    sessionIDs: string[],
    request: () => Promise<unknown>,
    change: (cache: SessionCache) => void,
  ) => {
    const store = sync()
    const cache = serverSync().session
    const { directory } = sdk()
    const server = ServerConnection.key(serverSDK().server)
    const { id, parentID } = session
    const next = neighbourOf(store.data.session, id)
    if ((await request()) === false) return false
    await navigateAfterRemoval(id, parentID, next)
    batch(() => change(cache))
    notifySessionTabsRemoved({ server, directory, sessionIDs })
    return true
  }

  return {
    navigateAfterRemoval,
    /** Not every server has an archive. */
    async archive(sessionID: string): Promise<void> {
      const session = sync().session.get(sessionID)
      if (!session) return
      const { server } = serverSDK()
      const request = () => sdk().api.session.archive({ sessionID })
      const wasWorking = navigation.sessions.session.isWorking(session, server)
      const archived = { time: { ...session.time, archived: Date.now() } }
      await remove(session, [sessionID], request, (cache) => cache.change(sessionID, archived)).then(
        (isGone) => isGone && navigation.sessions.session.showArchived(session, server, wasWorking),
        (error: unknown) => showRequestFailure(error, t),
      )
    },
    /** With the sessions below it. Answers whether it is gone. */
    async deleteSession(sessionID: string): Promise<boolean> {
      const session = sync().session.get(sessionID)
      if (!session) return false
      const ids = withDescendants(sync().data.session, sessionID)
      const request = () => sdk().api.session.remove({ sessionID })
      try {
        await remove(session, ids, request, (cache) => ids.forEach(cache.forget))
        return true
      } catch (error) {
        showRequestFailure(error, t, "session.delete.failed.title")
        return false
      }
    },
  }
}
