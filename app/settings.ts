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

  /** A server that hasn't told its generation by then is asked no more. */
  PROBE_TIMEOUT_MS: 5000,
  /** One health check, with all its attempts. */
  HEALTH_TIMEOUT_MS: 30_000,
  HEALTH_RETRIES: 2,
  /** The n-th retry waits n times this. */
  HEALTH_RETRY_DELAY_MS: 100,
  /** How long the result of a check is shared. */
  HEALTH_CACHE_MS: 750,
  HEALTH_POLL_MS: 10_000,

  /** Least time between two deliveries of events, and the longest stretch of reading in one go. */
  FLUSH_FRAME_MS: 16,
  STREAM_YIELD_MS: 8,
  /** The first wait before a lost stream is opened again. It doubles up to the other, and varies by a fifth. */
  RECONNECT_DELAY_MS: 250,
  RECONNECT_MAX_DELAY_MS: 5000,
  /** A server that says nothing for so long is gone: it would send a heartbeat every 10 s. */
  STREAM_SILENCE_MS: 30_000,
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
