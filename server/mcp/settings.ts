/** Milliseconds for connecting and for each list, unless the configuration says otherwise. */
export const DEFAULT_TIMEOUT = 5000
/**
 * The same for a call of a tool, which may drive a browser or build something: given up too soon, its work would be done
 * again. The user can stop it.
 */
export const DEFAULT_CALL_TIMEOUT = 5 * 60 * 1000
export const MAX_LIST_PAGES = 1000

export const OAUTH_CALLBACK_HOST = "127.0.0.1"
export const OAUTH_CALLBACK_PORT = 19876
export const OAUTH_CALLBACK_PATH = "/mcp/oauth/callback"
/** How long a sign-in waits for the user. */
export const CALLBACK_TIMEOUT_MS = 5 * 60 * 1000

/** Limits, time-outs and sizes of this room. Times are milliseconds. */
export const settings = {
  /** For connecting to a local server, at least: its package may have to be loaded first. No prompt waits for it. */
  localStart: 60_000,
  /** For how long after its connecting began a server holds up a round of the agent. */
  roundPatience: 2000,
  /** Between the first two attempts to connect anew to a server that has failed; then twice as long, up to the longest. */
  revivalInterval: 10_000,
  longestInterval: 600_000,
  /** Until a local server that was asked to end is killed. */
  stopGrace: 2000,
  /** In which the last words of a local server arrive, when something that it started keeps its pipes open. */
  lastOutput: 100,
  /** Characters of a local server's error output that its status can tell. */
  errorOutput: 1000,
  /** Bytes of one message of a local server. */
  largestMessage: 32 * 1024 * 1024,
  /** Characters of a tool's name that all providers take. */
  longestToolKey: 64,
  /** A configured value that is shorter stands in every text by chance, and isn't cut out of errors. */
  shortestSecret: 4,
  /** For one request to an authorization server. */
  authorizationTimeout: 30_000,
  /** In which the browser gets its page before the callback server hangs up. */
  callbackLinger: 1000,

  /** For how long a server's media models are known. */
  catalogLife: 60_000,
  catalogTimeout: 6000,
  /** Tools, or else resources, that are asked for them. */
  catalogSources: 2,

  browser: {
    /** What the bridge itself allows a call. We wait a little longer, to hear its reason. */
    callTimeout: 60_000,
    callMargin: 5000,
    probeTimeout: 5000,
    refusalMemory: 10 * 60 * 1000,
  },
} as const
