// What the user does to a session from a list. Each change shows at once, without waiting for the server's event.
import type { Session } from "../../../contract/session.ts"
import { ServerConnection } from "../../client/connection.ts"
import { useLanguage } from "../../i18n/language.tsx"
import { useTabs } from "../../state/tabs.ts"
import { isSessionNotFoundError, sessionTitle } from "../../sync/error-text.ts"
import { useRequestFailed } from "../../sync/request-failed.ts"
import { showToast } from "../../ui/overlays/toast.tsx"
import type { HomeController } from "../home-controller.ts"
import { assignedOr, type SessionOrganization } from "../organization/organization.ts"

/** A session, and the directory of the project that it belongs to by itself. */
export interface PlacedSession {
  readonly session: Session
  readonly directory: string
}

const addressOf = ({ id, directory, workspaceID }: Session) => ({ sessionID: id, directory, workspace: workspaceID })

export const createSessionActions = (home: HomeController, organization: SessionOrganization) => {
  const tabs = useTabs()
  const { t } = useLanguage()
  const requestFailed = useRequestFailed()

  /** Rejects with the server's refusal. */
  const removeFromHistory = async (server: ServerConnection, session: Session, how: "archive" | "delete") => {
    const { sdk, sync } = home.server.context(server)
    const { id, directory } = session
    const archived = Date.now()
    if (how === "delete")
      await sdk.api.session.remove(addressOf(session)).catch((error: unknown) => {
        // another window was faster
        if (!isSessionNotFoundError(error, id)) throw error
      })
    else await sdk.api.session.archive(addressOf(session))

    void tabs.removeSessions({ server: ServerConnection.key(server), directory, sessionIDs: [id] })
    if (how === "delete") sync.session.forget(id)
    else sync.session.change(id, { time: { ...session.time, archived } })
  }

  /** Runs an action on the focused server and says whether it succeeded. The user hears of a failure. */
  const attempt = async (
    action: (server: ServerConnection) => Promise<unknown>,
    server = home.server.focused(),
  ): Promise<boolean> => {
    if (!server) return false
    return action(server).then(
      () => true,
      (error: unknown) => requestFailed(error) ?? false,
    )
  }

  const deleteAndForget = async (server: ServerConnection, { session, directory }: PlacedSession) => {
    const key = ServerConnection.key(server)
    const scope = organization.dialogScope(key, assignedOr(organization.assignment(key, session.id), directory))
    await removeFromHistory(server, session, "delete")
    organization.forget(scope, session.id)
    organization.assign(key, session.id, undefined)
  }

  /** Takes it out of the archive. The server's event puts it back into the lists. */
  const restore = (session: Session, server?: ServerConnection) =>
    attempt(
      (from) => home.server.context(from).sdk.api.session.archive({ ...addressOf(session), restore: true }),
      server,
    )
  const isWorking = (session: Session, server: ServerConnection) =>
    home.server.context(server).sync.session.data.session_working(session.id)
  /** A session that has left the lists by one press says so, and can come back. The archive stops its work. */
  const showArchived = (session: Session, server: ServerConnection, wasWorking: boolean) =>
    void showToast({
      title: t(wasWorking ? "toast.archive.stopped" : "corvane.dialog.archive.done"),
      description: sessionTitle(session.title, t),
      actions: [{ label: t("corvane.dialog.archive.restore"), onClick: () => void restore(session, server) }],
    })

  return {
    archive: (session: Session) =>
      attempt(async (server) => {
        const wasWorking = isWorking(session, server)
        await removeFromHistory(server, session, "archive")
        showArchived(session, server, wasWorking)
      }),
    showArchived,
    isWorking,
    restore,
    delete: (placed: PlacedSession) => attempt((server) => deleteAndForget(server, placed)),
    /** One after the other, and silently: gives the ids of those that are gone. */
    async deleteSessions(sessions: ReadonlyArray<PlacedSession>, server = home.server.focused()): Promise<string[]> {
      if (!server) return []
      const deleted: string[] = []
      for (const placed of sessions)
        await deleteAndForget(server, placed).then(
          () => deleted.push(placed.session.id),
          () => {},
        )
      return deleted
    },
    rename: (session: Session, title: string) =>
      attempt(async (server) => {
        const { sdk, sync } = home.server.context(server)
        await sdk.api.session.rename({ ...addressOf(session), title })
        sync.session.change(session.id, { title })
      }),
    /** A copy of the whole session. Nothing while it works, or when the server refuses. */
    async forkFull(session: Session, server: ServerConnection): Promise<Session | undefined> {
      const { sdk, sync } = home.server.context(server)
      if (isWorking(session, server)) return void showToast({ title: t("corvane.dialog.fork.busy") })
      const copy = await sdk.api.session.fork(addressOf(session)).catch(requestFailed)
      if (copy) sync.session.remember(copy)
      return copy ?? undefined
    },
  }
}
