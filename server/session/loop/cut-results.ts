// Results that don't fit into the next request are cut before the model reads them, and say where the rest is.
import type { WithParts } from "../../../contract/message.ts"
import { toolDoes } from "../../../contract/tools.ts"
import { keepLines } from "../../tool/output/lines.ts"
import { truncationNotice, withNotice } from "../../tool/output/truncate.ts"
import { unsentFrom } from "../history.ts"
import { settings } from "../settings.ts"
import { estimate } from "./context-size.ts"
import type { CompletedCall } from "./prune.ts"

export interface Cut {
  readonly part: CompletedCall
  /** Tokens that it may have. */
  readonly room: number
}

/**
 * Which results of `history` have to be shorter, and how long they may be. `tokens` is what the next request has, `start`
 * what stands before the conversation, and `limit` what a request may have.
 */
export const cutsWithin = (
  history: ReadonlyArray<WithParts>,
  { tokens, start, limit }: { readonly tokens: number; readonly start: number; readonly limit: number },
): ReadonlyArray<Cut> => {
  const calls = history
    .slice(unsentFrom(history))
    .flatMap(({ parts }) => parts)
    .flatMap((part): CompletedCall[] =>
      part.type === "tool" && part.state.status === "completed" && !part.state.time.compacted
        ? [{ ...part, state: part.state }]
        : [],
    )
    .map((part) => ({ part, size: estimate(part.state.sent ?? part.state.output) }))
    .toSorted((a, b) => a.size - b.size)
  const results = calls.reduce((sum, { size }) => sum + size, 0)
  // what came before can be summarised, but for its half
  let room = Math.max(limit - (tokens - results), (limit - start) / 2, 0)
  if (results <= room) return []
  return calls.flatMap(({ part, size }, index) => {
    const share = Math.floor(room / (calls.length - index))
    room -= Math.min(size, share)
    return size > share ? [{ part, room: share }] : []
  })
}

/** What the model reads of it. `path`: a file that holds the whole output, unless the tool can be called for the rest. */
export const cutResult = ({ part: { tool, state }, room }: Cut, path: string | undefined): string => {
  const maxBytes = Math.max(0, room - settings.noticeTokens) * 4
  const lines = state.output.split("\n")
  const end = toolDoes(tool, "run") ? "tail" : "head"
  const kept = keepLines(lines, { maxLines: lines.length, maxBytes }, end)
  if (path !== undefined) {
    const removed = `${Buffer.byteLength(state.output) - kept.bytes} bytes`
    return withNotice(kept.text, removed, truncationNotice(path), end)
  }
  const whole = kept.text.split("\n").slice(0, kept.full && kept.count > 1 ? -1 : undefined)
  // a line of a file has its number, an entry of a folder hasn't
  const last = /^(\d+)\t/.exec(whole.at(-1) ?? "")?.[1] ?? Number(state.input.offset ?? 1) + whole.length - 1
  return `${whole.join("\n")}\n\n(There is more. Go on with offset ${Number(last) + 1}.)`
}
