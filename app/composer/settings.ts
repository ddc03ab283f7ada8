/** Limits and times of the composer that nobody sets from outside. Tests may replace them. */
export const settings = {
  /** How long a prompt that is sent waits for its directory's agents and models. */
  PROMPT_PATIENCE_MS: 5000,
}
