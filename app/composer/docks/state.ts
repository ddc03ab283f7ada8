// Stand-in until G4
import { useParams } from "@solidjs/router"
import { usePermission } from "../../state/permission.ts"
import { useSDK, useSync } from "../../sync/contexts.ts"

/** What the agent of the session on screen waits for. */
export const createSessionComposerController = () => {
  const params = useParams<{ id?: string }>()
  const sdk = useSDK()
  const sync = useSync()
  const permission = usePermission()
  const isHere = ({ sessionID }: { sessionID: string }): boolean => {
    const parentID = sync().session.get(sessionID)?.parentID
    return sessionID === params.id || (parentID !== undefined && isHere({ sessionID: parentID }))
  }
  const permissionRequest = () =>
    Object.values(sync().data.permission)
      .flatMap((list = []) => list.filter(isHere))
      .find((request) => !permission.autoResponds(request, sdk().directory))
  const questionRequest = () => Object.values(sync().data.question).flatMap((list = []) => list.filter(isHere))[0]
  const blocked = () => Boolean(permissionRequest() ?? questionRequest())
  return {
    permissionRequest,
    questionRequest,
    blocked,
    /** The todo list of the latest turn. */
    plan: (): { turn: string } | undefined => undefined,
    live: () => blocked() || (params.id !== undefined && sync().data.session_working(params.id)),
  }
}
export type SessionComposerController = ReturnType<typeof createSessionComposerController>
