/** How long the tabs of a directory's page wait for the session that was made from it. */
export const HANDOFF_TTL_MS = 60_000
/** How long after its last event the window counts as being resized. */
export const WINDOW_RESIZE_MS = 150
/** The column's greatest width until its row has been measured. */
export const UNMEASURED_COLUMN_MAX = 1000
/** A handle that is let go so far beyond the column's greatest width closes the side pane. */
export const COLLAPSE_BEYOND = 48
