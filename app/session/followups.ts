// Stand-in until F9
import type { SessionComposerController } from "../composer/docks/state.ts"
import type { SessionPageState } from "./page-state.ts"
import type { SessionScroll } from "./scroll.ts"

export const createFollowups = (_input: {
  page: SessionPageState
  composer: SessionComposerController
  scroll: SessionScroll
}) => ({ shouldQueue: () => false })
export type Followups = ReturnType<typeof createFollowups>
