/** What one build of Corvane is: fixed when it is made, the same for server, shell and page. */
export const build = {
  version: "1.19.101",
  channel: "dev",
  site: "https://corvane.example",
} as const
