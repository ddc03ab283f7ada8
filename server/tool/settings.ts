/** Limits, time-outs and sizes of this room. */
export const settings = {
  /** What a model sees of an output, unless the configuration says otherwise. The rest lies in a file. */
  maxLines: 2000,
  /** First generation. */
  maxBytes: 30 * 1024,
  /** Second generation. */
  maxBytesV2: 50 * 1024,
}
