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

  /** How long the page waits with its start for passwords: their store may be locked. */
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

  /** How long a window waits for its server behind the overlay, and when the error screen tries again. */
  GATE_LIMIT_MS: 10_000,
  GATE_RETRY_MS: 1000,
  GATE_RETRY_MAX_MS: 10_000,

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

  /** Requests that fail on the way are tried so often; each wait is twice the one before. */
  RETRY_ATTEMPTS: 3,
  RETRY_DELAY_MS: 500,

  /** Sessions changed within this time stay listed, up to the limit, beyond those that the list shows anyway. */
  SESSION_RECENT_WINDOW_MS: 4 * 60 * 60 * 1000,
  SESSION_RECENT_LIMIT: 50,
  /** How many conversations and how many session records stay in memory, beyond those in use. */
  SESSION_CACHE_LIMIT: 40,
  SESSION_INFO_LIMIT: 2048,
  /** A conversation loaded within this time needs no other load. */
  SESSION_FRESH_MS: 15_000,
  /** Messages that are loaded first, and then at once further back. */
  INITIAL_MESSAGE_PAGE_SIZE: 20,
  HISTORY_MESSAGE_PAGE_SIZE: 200,

  /** Directories whose data the page keeps without a view of them, and for how long after the last use. */
  MAX_DIRECTORY_STORES: 30,
  DIRECTORY_IDLE_MS: 20 * 60 * 1000,
  /** Sessions that a directory's list keeps in any case. */
  DIRECTORY_SESSIONS: 5,
  /** A lost stream that comes back so soon after a full load begins the next one when this time is over. */
  BOOT_GRACE_MS: 1500,
  /** An answer this young is as good as a new one while a directory loads for the first time. */
  JUST_ASKED_MS: 1000,
  /** How long a directory waits for its MCP servers before it counts as loaded. */
  MCP_PATIENCE_MS: 3000,
  /** How long a prompt that is sent waits for its directory's agents and models. */
  PROMPT_PATIENCE_MS: 5000,
  /** Between two attempts to reach a server that is healthy, but hasn't told its generation. */
  REBUILD_DELAY_MS: 1000,
  /** One page of the home page's sessions. */
  HOME_SESSION_PAGE_SIZE: 5000,

  /** How many closed projects a server's list remembers, and how many of them are shown. */
  RECENTLY_CLOSED_HISTORY_LIMIT: 16,
  RECENTLY_CLOSED_DISPLAY_LIMIT: 5,

  MIN_ZOOM_LEVEL: 0.2,
  MAX_ZOOM_LEVEL: 10,
  ZOOM_STEP: 0.2,
  /** Wheel units that begin a pinch gesture, and that make one step of it. */
  WHEEL_PINCH_THRESHOLD: 20,
  WHEEL_PINCH_STEP: 0.2,
  WHEEL_PINCH_END_DELAY: 160,
}
