export const settings = {
  /** Between two questions about the link to the browser. */
  BROWSER_POLL_MS: 6000,
}
