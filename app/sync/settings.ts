/** Limits and times of the page's live copy that nobody sets from outside. Tests may replace them. */
export const settings = {
  /** Requests that fail on the way are tried so often; each wait is twice the one before. */
  RETRY_ATTEMPTS: 3,
  RETRY_DELAY_MS: 500,
  /** When all those tries have failed, what the page has to know is asked again after this time. It doubles up to the other. */
  ASK_AGAIN_MS: 10_000,
  ASK_AGAIN_MAX_MS: 5 * 60 * 1000,

  /** An MCP server that was connected and hasn't come back after so many attempts is told of. */
  MCP_ATTEMPTS: 3,

  /** Sessions changed within this time stay listed, up to the limit, beyond those that the list shows anyway. */
  SESSION_RECENT_WINDOW: 4 * 60 * 60 * 1000,
  SESSION_RECENT_LIMIT: 50,
  /** How many conversations and how many session records stay in memory, beyond those in use. */
  SESSION_CACHE_LIMIT: 40,
  sessionInfoLimit: 2048,
  /** A conversation loaded within this time needs no other load. */
  sessionFreshness: 15_000,
  /** Messages that are loaded first, and then at once further back. */
  initialMessagePageSize: 20,
  historyMessagePageSize: 200,

  /** Directories whose data the page keeps without a view of them, and for how long after the last use. */
  MAX_DIR_STORES: 30,
  DIR_IDLE_TTL_MS: 20 * 60 * 1000,
  /** Sessions that a directory's list keeps in any case. */
  DIRECTORY_SESSIONS: 5,
  /** A lost stream that comes back so soon after a full load begins the next one when this time is over. */
  BOOT_GRACE_MS: 1500,
  /** An answer this young is as good as a new one while a directory loads for the first time. */
  JUST_ASKED_MS: 1000,
  /** How long a directory waits for its MCP servers before it counts as loaded. */
  MCP_PATIENCE_MS: 3000,
  /** Between two attempts to reach a server that is healthy, but hasn't told its generation, or a session. */
  REBUILD_DELAY_MS: 1000,

  /** How many closed projects are shown. */
  RECENTLY_CLOSED_DISPLAY_LIMIT: 5,
}
