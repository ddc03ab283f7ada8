export const settings = {
  /** Before each look whether a server that was just added has a status. */
  NEW_SERVER_PAUSES_MS: [0, 200, 400, 800, 1600],
  /** Between two questions about the link to the browser. */
  BROWSER_POLL_MS: 6000,
}
