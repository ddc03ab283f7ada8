// Stand-in until F9
import type { SessionPageState } from "./page-state.ts"
import type { Revert } from "./revert.ts"
import type { SessionReview } from "./review.tsx"
import type { SessionScroll } from "./scroll.ts"

export const useSessionCommands = (_input: {
  page: SessionPageState
  scroll: SessionScroll
  revert: Revert
  review: SessionReview
}): void => {}
