/** Times in milliseconds, sizes in bytes. Tests may replace them. */
export const settings = {
  /** A browser that has left a start must have freed its profile by then. */
  profileWait: 15_000,
  /** A running instance must have taken our arguments by then. */
  handOver: 5_000,
  /** So long one window may take to close, and its pages' last calls to be done, when quitting. */
  windowClose: 3_000,
  browserClose: 5_000,
  /** How often a window's page shows that it lives; it hangs when it misses two. */
  heartbeat: 4_000,
  /** Window positions are reported once they have stood still for so long. */
  settled: 150,
  /** A zoom that changes so soon after a new document was reset by the browser, not changed by the user. */
  zoomLost: 1000,
  /** Longer messages to a page don't go there as a script. */
  messageInline: 256 * 1024,
  messageKept: 60_000,
}
