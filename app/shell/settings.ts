/** Limits and times of a window's start that nobody sets from outside. Tests may replace them. */
export const settings = {
  /** How long a window waits for its server behind the overlay, and when the error screen tries again. */
  GATE_LIMIT_MS: 10_000,
  GATE_RETRY_MS: 1000,
  GATE_RETRY_MAX_MS: 10_000,
}
