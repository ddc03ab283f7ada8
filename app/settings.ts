// Limits and times of the page that nobody sets from outside.

/** Writes to the shell: after this much quiet time, and at the latest after this much altogether. */
export const BURST_MS = 250
export const BURST_MAX_MS = 2000
/** When a record that couldn't be read or written is tried again. */
export const STORAGE_RETRY_MS = 5000

/** Texts of local storage that are also held in memory. */
export const CACHE_MAX_ENTRIES = 500
export const CACHE_MAX_BYTES = 8 * 1024 * 1024

/** A locked credential store counts as empty after this time, or the page would never start. */
export const SECRET_WAIT_MS = 2000

export const MIN_ZOOM_LEVEL = 0.2
export const MAX_ZOOM_LEVEL = 10
export const ZOOM_STEP = 0.2
/** Wheel units that begin a pinch gesture, and that make one step of it. */
export const WHEEL_PINCH_THRESHOLD = 20
export const WHEEL_PINCH_STEP = 0.2
export const WHEEL_PINCH_END_DELAY = 160
