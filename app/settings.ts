/** Limits and times of the page that nobody sets from outside. Tests may replace them. */
export const settings = {
  /** Writes to the shell: after this much quiet time, and at the latest after this much altogether. */
  BURST_MS: 250,
  BURST_MAX_MS: 2000,
  /** When a record that couldn't be read or written is tried again. */
  STORAGE_RETRY_MS: 5000,

  /** Texts of local storage that are also held in memory. */
  CACHE_MAX_ENTRIES: 500,
  CACHE_MAX_BYTES: 8 * 1024 * 1024,

  /** A locked credential store counts as empty after this time, or the page would never start. */
  SECRET_WAIT_MS: 2000,

  /** One event of a second-generation server's stream. */
  MAX_EVENT_BYTES: 16 * 1024 * 1024,

  MIN_ZOOM_LEVEL: 0.2,
  MAX_ZOOM_LEVEL: 10,
  ZOOM_STEP: 0.2,
  /** Wheel units that begin a pinch gesture, and that make one step of it. */
  WHEEL_PINCH_THRESHOLD: 20,
  WHEEL_PINCH_STEP: 0.2,
  WHEEL_PINCH_END_DELAY: 160,
}
