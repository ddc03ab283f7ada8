import { normalizePromptHistoryEntry, promptHistoryOf } from "../composer/history.ts"
import { keepInHistory } from "../composer/wiring/comments.ts"
import { usePlatform } from "../platform/platform.ts"
import { useDraftPrompts } from "../state/prompt/prompt.ts"
import { isImagePart, promptContent } from "../state/prompt/state.ts"
import { tabKey, type Tab } from "../state/tabs/list.ts"
import { useTabs } from "../state/tabs/tabs.ts"

/** As the user closes it: the tab can be opened again, and a draft's text also called back in another prompt. */
export const useCloseTab = () => {
  const tabs = useTabs()
  const promptOf = useDraftPrompts()
  const platform = usePlatform()
  return async (tab: Tab): Promise<void> => {
    let text = ""
    if (tab.type === "draft") {
      const prompt = promptOf(tab.draftID)
      await prompt.ready.promise
      keepInHistory(promptHistoryOf(platform), prompt)
      text = promptContent(prompt.current())
    }
    tabs.closeTab(
      tabs.store.findIndex((other) => tabKey(other) === tabKey(tab)),
      text,
    )
  }
}

/** The files of a draft come back out of the history, where they lie with its text. */
export const useReopenTab = () => {
  const { reopenClosedTab } = useTabs()
  const promptOf = useDraftPrompts()
  const platform = usePlatform()
  return async (): Promise<void> => {
    const draft = await reopenClosedTab()
    if (!draft) return
    const prompt = promptOf(draft.draftID)
    await prompt.ready.promise
    const text = promptContent(prompt.current())
    const entries = promptHistoryOf(platform).entries("normal").map(normalizePromptHistoryEntry)
    const entry = text && entries.find((entry) => promptContent(entry.prompt) === text)
    if (entry) prompt.set([...prompt.current(), ...entry.prompt.filter(isImagePart)])
  }
}
