/** When something ran that may have changed what no snapshot holds. */
export interface Run {
  readonly sessionID: string
  readonly start: number
  readonly end: number
}
/** A file's time may lie a little before the clock's, and a log of git has whole seconds. */
export const isWithin = (runs: ReadonlyArray<Run>, time: number, precision = 20) =>
  runs.some(({ start, end }) => time >= start - precision && time <= end + 1000)
