// Stand-in until F4
import type { UserMessage } from "../../contract/message.ts"
import type { SessionComposerController } from "../composer/docks/state.ts"
import type { SessionPageState } from "./page-state.ts"

export const createSessionScroll = ({ page }: { page: SessionPageState; composer: SessionComposerController }) => {
  let scrollToEnd = () => {}
  return {
    setScrollToEnd: (action: () => void) => void (scrollToEnd = action),
    /** Back to the live end. */
    resumeScroll: () => scrollToEnd(),
    /** To the previous (-1) or the next (1) message of the user. */
    navigateMessageByOffset: (_offset: number) => {},
    setActiveMessage: (message: UserMessage | undefined) => page.setStore({ messageId: message?.id }),
    /** Receives the bench: the timeline keeps its end in sight when that grows. */
    setDockRef: (_element: HTMLElement) => {},
  }
}
export type SessionScroll = ReturnType<typeof createSessionScroll>
