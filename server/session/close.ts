import type { Part } from "../../contract/message.ts"

const record = (value: unknown) => (typeof value === "object" && value !== null ? value : {})

/** The part as it stands when nobody works on it any more; undefined when it had ended by itself. */
export const closePart = (part: Part, now: number): Part | undefined => {
  if (part.type === "reasoning" && part.time.end === undefined) return { ...part, time: { ...part.time, end: now } }
  if (part.type === "text" && part.time && part.time.end === undefined)
    return { ...part, time: { ...part.time, end: now } }
  if (part.type !== "tool" || part.state.status === "completed" || part.state.status === "error") return undefined
  const { input } = part.state
  const { metadata, time } =
    part.state.status === "running" ? part.state : { metadata: undefined, time: { start: now } }
  return {
    ...part,
    state: {
      status: "error",
      input,
      error: "Tool execution aborted",
      metadata: { ...record(metadata), interrupted: true },
      time: { start: time.start, end: now },
    },
  }
}
