import { createEffect, createRoot, onCleanup } from "solid-js"
import { base64Encode } from "../../contract/encode.ts"
import { ServerConnection, type ServerKey } from "../client/connection.ts"
import { useServer } from "../client/server.ts"
import { usePromptHistory } from "../composer/history.ts"
import { halfTypedComments, keepInHistory } from "../composer/wiring/comments.ts"
import { usePlatform } from "../platform/platform.ts"
import { closeBrowserOfSession } from "../state/browser-pages.ts"
import { createCommentSession } from "../state/comments.ts"
import { createPromptSession } from "../state/prompt-session.ts"
import { useGlobal } from "../sync/global.ts"

/** What was being written in a session that is gone can be called back in another one. */
export const useKeepUnsent = () => {
  const platform = usePlatform()
  const servers = useServer()
  const history = usePromptHistory()
  return (server: ServerKey, id: string, directory: string) =>
    createRoot(async (dispose) => {
      const scope = servers.scope(server)
      const dir = base64Encode(directory)
      const prompt = createPromptSession(scope, { dir, id }, undefined, platform)
      const notes = createCommentSession(scope, dir, id, platform)
      await Promise.all([prompt.ready.promise, notes.ready.promise])
      // whoever finds it gone, in each window, adds it in the same words: that makes one entry
      keepInHistory(history, prompt, notes, { halfTyped: halfTypedComments(notes), once: true })
      dispose()
    })
}

/** Also of a session that another window has deleted, and that isn't on the screen. */
export const useDeletedSessions = () => {
  const { preview } = usePlatform()
  const global = useGlobal()
  const keepUnsent = useKeepUnsent()
  createEffect(() => {
    for (const server of global.servers.list())
      onCleanup(
        global.ensureServerCtx(server).sdk.event.listen(({ details: { type, properties } }) => {
          const isGone =
            type === "session.deleted" || (type === "session.updated" && properties.info.time.archived !== undefined)
          if (isGone && preview) closeBrowserOfSession(properties.info?.id ?? properties.sessionID, preview)
          if (type === "session.deleted" && properties.info && !properties.info.parentID)
            void keepUnsent(ServerConnection.key(server), properties.info.id, properties.info.directory)
        }),
      )
  })
}
