// Values that nobody outside fixes: change them here.

export const llmSettings = {
  /** Milliseconds in which a folder that was just opened can give its first answers, before the library loads. */
  libraryPause: 200,
  /** Characters that are told of what a command had printed when its server died. */
  cutOutput: 4000,
  /** Calls that are told one by one of a script that broke off: it may have made thousands. */
  callsTold: 100,
  /** Tokens that one answer may have when its model could give more. */
  outputTokenMax: 32_000,
  /** Tokens that a thinking budget leaves for the visible answer. */
  MIN_REASONING_OUTPUT_RESERVE: 4096,
  /** How often a failed request is repeated, and after how many milliseconds when the provider doesn't say. */
  RETRY_MAX_RETRIES: 8,
  /** For what passes by itself, as a lost network: a router takes minutes to start. */
  maxRetriesOffline: 20,
  /** The same for a turn that was already working: after those, one every few minutes for about ten hours. */
  maxRetriesAway: 160,
  /** Where nothing listens on this computer: nobody may have to. */
  maxRetriesAtHome: 3,
  /** A model that calls a tool without its name mostly does so again. */
  maxRetriesNameless: 1,
  retryBase: 2000,
  retryGrowth: 2,
  /** The most that is added by chance, so that many clients don't come back at once. */
  retryJitter: 0.25,
  RETRY_MAX_DELAY_NO_HEADERS: 30_000,
  /** Behind the quick ones of a turn that nobody may be waiting for. */
  longestBackOffAway: 300_000,
  retryMax: 600_000,
  /** Milliseconds after which one who waits looks at the clock again. */
  retryLook: 2000,
  /** The web service of the gateway: a reserved name until a release puts its own in its place. */
  gatewaySite: "https://corvane.example",
  /** Milliseconds for fetching the list of models. */
  catalogueTimeout: 15_000,
  /** A server can run for weeks. */
  catalogueRefresh: 24 * 3_600_000,
  /** Messages of a WebSocket that may wait for their reader. */
  unreadSocketMessages: 128,
  copilotListingTimeout: 5000,
  modalListingTimeout: 3000,
  /** Milliseconds that a service has to say whether it takes a key. */
  keyCheckTime: 5000,
  /** Milliseconds after which one that couldn't tell its models is asked again. */
  problemAge: 30_000,
  /** Milliseconds in which a provider names its further models: all providers wait for it. */
  discoveryTimeout: 5000,
  hosts: {
    azureCognitive: (resource: string) => `https://${resource}.cognitiveservices.azure.com`,
    cloudflareApi: "https://api.cloudflare.com",
    cloudflareGateway: "https://gateway.ai.cloudflare.com",
    gitlab: "https://gitlab.com",
    snowflake: (account: string) => `https://${account}.snowflakecomputing.com`,
    vertex: "aiplatform.googleapis.com",
    vertexRegions: (group: "eu" | "us") => `aiplatform.${group}.rep.googleapis.com`,
  },
  /** Parts of model ids, the most wanted last: where nobody has chosen, the best match is the default. */
  preferredModels: [
    "gpt-5",
    "gpt-6",
    "gemini-3-pro",
    "claude-sonnet-4",
    "claude-sonnet-5",
    "claude-opus-5",
    "corvane-coder",
  ],
  /** Families for titles and names, the most wanted first. */
  smallFamilies: ["claude-haiku", "gemini-flash", "gpt-nano", "gpt-mini", "deepseek", "mistral-small"],
}
