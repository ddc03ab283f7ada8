type Channel = "dev" | "beta" | "prod"

/** As whom a channel's application appears: to the user, and to the system. */
export const identities: Record<Channel, { name: string; appId: string }> = {
  dev: { name: "Corvane Dev", appId: "example.corvane.desktop.dev" },
  beta: { name: "Corvane Beta", appId: "example.corvane.desktop.beta" },
  prod: { name: "Corvane", appId: "example.corvane.desktop" },
}

export const channelAppIds = Object.values(identities).map(({ appId }) => appId)

// packaging puts the channel that it is told here
const channel = "dev" as Channel

/** What one build of Corvane is: fixed when it is made, the same for server, shell and page. */
export const build = {
  version: "1.19.101",
  channel,
  ...identities[channel],
  site: "https://corvane.example",
  /** The project of the agent's own repository has this picture wherever it is opened. */
  ownProject: { id: "", picture: "" },
  /** A release enters its own. Where one is empty, what needs it is switched off. */
  addresses: {
    telemetry: "",
    reports: "",
    documentation: "",
    supportForum: "",
    shareFeedback: "",
    reportBug: "",
    browserExtension: "",
    privacy: { en: "", ru: "" },
    terms: { en: "", ru: "" },
    /** Where the keys of the Tiv gateway are sold. */
    gateway: "",
    githubSignInManual: "https://cli.github.com/manual/gh_auth_login",
    /** The folder with the update feeds. */
    updates: "",
  },
  /** The public key of those feeds: Ed25519, its DER form in base64. */
  updateKey: "",
} as const
