// What the user does to a session, wherever he meets it.
import { batch } from "solid-js"
import type { Session } from "../../../contract/session.ts"
import { ServerConnection } from "../../client/connection.ts"
import { useLanguage, type TextKey } from "../../i18n/language.tsx"
import { notifySessionTabsRemoved } from "../../state/tabs/removed.ts"
import { isSessionNotFoundError, sessionTitle } from "../../sync/error-text.ts"
import type { ServerContext } from "../../sync/global.ts"
import { useRequestFailed } from "../../sync/request-failed.ts"
import { showToast } from "../../ui/overlays/toast.tsx"

interface Removal {
  /** Where the session's own page goes on. It is gone from the server then, and still in this window's lists. */
  readonly leave?: (() => Promise<unknown>) | undefined
  /** Leads the user back to where `leave` has led him away from, if he is still there. */
  readonly comeBack?: (() => unknown) | undefined
  /** Nobody hears of a failure. */
  readonly silent?: boolean
}

const withDescendants = (sessions: ReadonlyArray<Session>, id: string): string[] => {
  const found = new Set([id])
  for (const parent of found) for (const session of sessions) if (session.parentID === parent) found.add(session.id)
  return [...found]
}

/** Each action answers whether it has succeeded, and tells the user of a failure. */
export const createSessionActions = (contextOf: (server: ServerConnection) => ServerContext) => {
  const { t } = useLanguage()
  const requestFailed = useRequestFailed()
  const attempt = (request: Promise<unknown>, failure?: TextKey): Promise<boolean> =>
    request.then(
      () => true,
      (error: unknown) => requestFailed(error, failure) ?? false,
    )

  return (server: ServerConnection, session: Session) => {
    const { sdk, sync } = contextOf(server)
    const { id: sessionID, directory, workspaceID: workspace } = session
    const address = { sessionID, directory, workspace }
    const isWorking = () => sync.session.data.session_working(sessionID)
    const closeTabs = (sessionIDs: string[]) =>
      notifySessionTabsRemoved({ server: ServerConnection.key(server), directory, sessionIDs })
    const restore = () => attempt(sdk.api.session.archive({ ...address, restore: true }))

    /** One that has left the lists by one press says so, and can come back. The archive stops its work. */
    const archive = async ({ leave, comeBack }: Removal) => {
      const wasWorking = isWorking()
      if (!(await sdk.api.session.archive(address))) throw new Error(t("session.archive.unavailable"))
      await leave?.()
      closeTabs([sessionID])
      sync.session.change(sessionID, { time: { ...session.time, archived: Date.now() } })
      showToast({
        title: t(wasWorking ? "toast.archive.stopped" : "corvane.dialog.archive.done"),
        description: sessionTitle(session.title, t),
        actions: [
          { label: t("corvane.dialog.archive.restore"), onClick: async () => void ((await restore()) && comeBack?.()) },
        ],
      })
    }
    const remove = async (leave: Removal["leave"]) => {
      const ids = withDescendants(
        Object.values(sync.session.data.info).filter((info) => info !== undefined),
        sessionID,
      )
      await sdk.api.session.remove(address).catch((error: unknown) => {
        if (!isSessionNotFoundError(error, sessionID)) throw error // else another window was faster
      })
      await leave?.()
      closeTabs(ids)
      batch(() => ids.forEach(sync.forgetSession))
    }
    return {
      isWorking,
      restore,
      archive: (removal: Removal = {}) => attempt(archive(removal)),
      /** With the sessions below it. What this window remembers of them goes when the server tells that they are gone. */
      delete: ({ leave, silent }: Removal = {}) =>
        silent
          ? remove(leave).then(
              () => true,
              () => false,
            )
          : attempt(remove(leave), "session.delete.failed.title"),
      /** Every view shows the new title at once, and the old one again if the server refuses. */
      async rename(title: string) {
        sync.session.change(sessionID, { title })
        const isRenamed = await attempt(sdk.api.session.rename({ ...address, title }))
        if (!isRenamed) sync.session.change(sessionID, { title: session.title })
        return isRenamed
      },
      /** A copy of the whole session. Nothing while it works, or when the server refuses. */
      async forkFull(): Promise<Session | undefined> {
        if (isWorking()) return void showToast({ title: t("corvane.dialog.fork.busy") })
        const copy = await sdk.api.session.fork(address).catch(requestFailed)
        return copy && sync.session.remember(copy)
      },
    }
  }
}
