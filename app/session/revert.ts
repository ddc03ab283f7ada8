// Stand-in until F9
import type { Followups } from "./followups.ts"
import type { SessionPageState } from "./page-state.ts"

export const createRevert = (_input: { page: SessionPageState; followups: Followups }) => ({
  /** The action of a user's message; absent, its button is. */
  revert: undefined as ((input: { sessionID: string; messageID: string }) => Promise<void> | void) | undefined,
})
export type Revert = ReturnType<typeof createRevert>
