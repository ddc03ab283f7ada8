/** The longest brief, and the longest request for changes, in characters. The shell refuses more. */
export const MAX_BRIEF = 4000
/** An order must have stayed the same for so long before its price is asked. */
export const ESTIMATE_PAUSE_MS = 450
/** So often the web studio's view is laid over its area again, and asked how it is. */
export const PLACEMENT_MS = 600
/** Between the web studio's view and a toast below it, in px. */
export const TOAST_GAP = 12
export const QUICK_MODELS = 2
/** More durations than these are offered in a list. */
export const MOST_DURATION_CHIPS = 7
