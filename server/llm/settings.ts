// Values that nobody outside fixes: change them here.

export const llmSettings = {
  /** Tokens that one answer may have when its model could give more. */
  outputTokenMax: 32_000,
  /** Tokens that a thinking budget leaves for the visible answer. */
  minReasoningOutputReserve: 4096,
}
