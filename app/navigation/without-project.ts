import { ServerConnection } from "../client/connection.ts"
import { useLayout } from "../state/layout/layout.ts"
import type { SkillSelection } from "../state/prompt/state.ts"
import { typedUntil } from "../state/prompt/type-ahead.ts"
import { useTabs } from "../state/tabs/tabs.ts"
import { useGlobal } from "../sync/global.ts"
import { useRequestFailed } from "../sync/request-failed.ts"
import { homeDirectoryOf } from "./home-controller.ts"

/** Begins a chat in the server's home directory that belongs to no project, unless the user goes on meanwhile. */
export const useOpenWithoutProject = () => {
  const global = useGlobal()
  const layout = useLayout()
  const tabs = useTabs()
  const requestFailed = useRequestFailed()
  return async (connection: ServerConnection, skill?: SkillSelection): Promise<void> => {
    const place = () => JSON.stringify([layout.route(), layout.home.selection()])
    const asked = place()
    const prompt = tabs.promptOnScreen()
    const asking = homeDirectoryOf(global.ensureServerCtx(connection))
    const typed = await typedUntil(asking)
    const directory = await asking
    const isWanted = place() === asked
    if (!directory || !isWanted) prompt?.appendTyped(typed)
    if (!isWanted) return
    if (!directory) return requestFailed()
    await tabs.newDraft({ server: ServerConnection.key(connection), directory, withoutProject: true }, skill ?? typed)
  }
}
