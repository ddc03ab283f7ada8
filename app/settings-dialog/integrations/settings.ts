export const settings = {
  /** Between two questions about the MCP servers, or the link to the browser. */
  POLL_MS: 6000,
}
