/**
 * A step of a script. It suspends only to wait for a tool or to give way, by yielding what it waits for. Whoever drives
 * it cancels it by never resuming it, so that no `catch` or `finally` of the script runs.
 */
export type Evaluation<Result = unknown> = Generator<Promise<unknown>, Result, void>

/** No value of a script has a symbol among its keys. */
export const isEvaluation = (value: unknown): value is Evaluation =>
  typeof value === "object" && value !== null && Symbol.toStringTag in value && Symbol.iterator in value
