// Limits, time-outs and addresses of this room. Times are milliseconds.

export const DIAGNOSTICS_REQUEST_TIMEOUT_MS = 4000
/** For how long a server must have been quiet about a file. */
export const DIAGNOSTICS_DEBOUNCE_MS = 300
export const DIAGNOSTICS_DOCUMENT_WAIT_TIMEOUT_MS = 5000
/** Also what an edit waits in all for a server that starts with it. */
export const DIAGNOSTICS_FULL_WAIT_TIMEOUT_MS = 10_000

export const settings = {
  /** Some servers that only publish say nothing when a clean file stays clean. */
  cleanWait: 1500,
  /** For so long after its start a server reads the project, and may call a file clean before it has looked at its types. */
  warmUp: 10_000,
  initializeTimeout: 30_000,
  queryTimeout: 30_000,
  /** For a server to answer "shutdown", and then to end. */
  shutdownTimeout: 500,
  stopGrace: 1000,
  /** Bytes that a formatter may answer with. */
  largestFormatted: 50 * 1024 * 1024,
  /** Files and folders, beyond which a folder isn't compared with what it was. */
  mostProjectFiles: 200_000,
  /** What an edit waits for that. */
  compareWait: 1000,
  /** After which a server that wasn't there is looked for again: a command may have installed it. */
  missingFor: 5000,
  /** After which one that couldn't start is tried again; each time twice as long. */
  failedFor: 60_000,
  /** How often a server that died soon after its start is started again. */
  restarts: 1,
  /** After which its death is no sign of the next one. */
  steadyAfter: 10 * 60 * 1000,
  /** After which a server that no file has needed ends. */
  idleFor: 15 * 60 * 1000,
  /** Characters of a failed server's error output in the log. */
  errorOutput: 1000,
  /** For a program to tell its version or its options. */
  probeTimeout: 10_000,
  /** For a toolchain to install or build a server. */
  buildTimeout: 15 * 60 * 1000,
}

const latestRelease = (project: string) => `https://api.github.com/repos/${project}/releases/latest`

/** Where missing servers come from. */
export const sources = {
  zls: latestRelease("zigtools/zls"),
  clangd: latestRelease("clangd/clangd"),
  kotlin: latestRelease("Kotlin/kotlin-lsp"),
  kotlinArchives: "https://download-cdn.jetbrains.com",
  lua: latestRelease("LuaLS/lua-language-server"),
  terraform: "https://api.releases.hashicorp.com/v1/releases/terraform-ls/latest",
  texlab: latestRelease("latex-lsp/texlab"),
  tinymist: latestRelease("Myriad-Dreamin/tinymist"),
  jdtls: "https://download.eclipse.org/jdtls/snapshots",
  gopls: "golang.org/x/tools/gopls",
  /** Nobody publishes a checksum of a branch. A release enters a commit of it and the SHA-256 of that archive. */
  eslint: { archives: "https://github.com/microsoft/vscode-eslint/archive", commit: "", sha256: "" },
  elixir: { archives: "https://github.com/elixir-lsp/elixir-ls/archive", commit: "", sha256: "" },
}
