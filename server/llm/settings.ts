// Values that nobody outside fixes: change them here.

export const llmSettings = {
  /** Tokens that one answer may have when its model could give more. */
  outputTokenMax: 32_000,
  /** Tokens that a thinking budget leaves for the visible answer. */
  minReasoningOutputReserve: 4096,
  /** Milliseconds that a provider may take to begin its answer, and between two pieces of it. */
  headerTimeout: 300_000,
  chunkTimeout: 300_000,
}
