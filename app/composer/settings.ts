import { DOUBLE_CLICK_MS } from "../state/settings.ts"

/** Limits and times of the composer that nobody sets from outside. Tests may replace them. */
export const settings = {
  /** How long a prompt that is sent waits for its directory's agents and models: a busy computer may need a while. */
  FOLDER_PATIENCE_MS: 60_000,
  /** How long it waits then for what may never come: the commands, or agents that couldn't be loaded. */
  PROMPT_PATIENCE_MS: 5000,
  DOUBLE_CLICK_MS,
  /** So long after one of the page's own commands another Enter still means that one, and in a dialog that it has opened. */
  SECOND_ENTER_MS: 1000,
  FRESH_DIALOG_MS: 500,
  /** Asking whether a message has arrived whose answer was lost, and the pause before asking once more. */
  LOOKUP_TIMEOUT_MS: 5000,
  LOOKUP_AGAIN_MS: 500,

  /** Lines of a long text that the editor puts into one block. */
  BLOCK_LINES: 500,
  /** Prompts that the history keeps, and as many shell lines. */
  MAX_HISTORY: 100,
  /** The time in which a spreadsheet must have become text. */
  WORKBOOK_MS: 12_000,

  /** So long a request must have stood there before it can be answered. */
  REQUEST_FRESH_MS: 500,
  /** A plan that comes so soon after its session's timeline is shown at once, without a glide. */
  DOCK_SETTLE_MS: 140,
  /** From here on the activity line says how long the turn has taken. */
  ACTIVITY_CLOCK_SECONDS: 15,
  /** A prompt that the server still hasn't after this time is being sent, as far as the user is told. */
  SENDING_SECONDS: 2,
}
/** Characters of a feedback note. */
export const longestFeedback = 5000
/** For the path of a strategy: how many are shown, and how long they outlast the field's focus, in ms. */
export const pathSuggestions = { count: 8, leaveTime: 120 }
