import { createEffect, createRoot, onCleanup } from "solid-js"
import { base64Encode } from "../../contract/encode.ts"
import type { Session } from "../../contract/session.ts"
import { ServerConnection } from "../client/connection.ts"
import { useServer } from "../client/server.ts"
import { usePromptHistory } from "../composer/history.ts"
import { halfTypedComments, keepInHistory } from "../composer/wiring/comments.ts"
import { usePlatform } from "../platform/platform.ts"
import { createCommentSession } from "../state/comments.ts"
import { createPromptSession } from "../state/prompt-session.ts"
import type { ServerScope } from "../storage/keys.ts"
import { useGlobal } from "../sync/global.ts"

/** The sessions of whose end this window has heard. */
export const heardDeleted = new Set<string>()

/** What was being written in a session that is deleted, in whichever window, can be called back in another one. */
export const useDeletedSessions = () => {
  const platform = usePlatform()
  const servers = useServer()
  const global = useGlobal()
  const history = usePromptHistory()

  const keep = (scope: ServerScope, { id, directory, time }: Session) =>
    createRoot(async (dispose) => {
      const dir = base64Encode(directory)
      const prompt = createPromptSession(scope, { dir, id }, undefined, platform)
      const notes = createCommentSession(scope, dir, id, platform)
      await Promise.all([prompt.ready.promise, notes.ready.promise])
      // each window adds it, in the same words: that makes one entry
      keepInHistory(history, prompt, notes, halfTypedComments(notes, time.updated))
      dispose()
    })

  createEffect(() => {
    for (const server of global.servers.list()) {
      const scope = servers.scope(ServerConnection.key(server))
      onCleanup(
        global.ensureServerCtx(server).sdk.event.listen(({ details: { type, properties } }) => {
          if (type !== "session.deleted" || !properties.info || properties.info.parentID) return
          heardDeleted.add(properties.info.id)
          void keep(scope, properties.info)
        }),
      )
    }
  })
}
