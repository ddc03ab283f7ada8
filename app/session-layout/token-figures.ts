// Sums of tokens and short forms of numbers, alike wherever they are shown.
import type { AssistantMessage, Message } from "../../contract/message.ts"

export type TokenBucket = Record<"input" | "output" | "reasoning" | "cacheRead" | "cacheWrite" | "total", number>
export interface SessionTokenSummary extends TokenBucket {
  /** How many messages have reported tokens. */
  steps: number
  cacheHitPercent: number
  last: TokenBucket
}

export const readBucket = ({ tokens }: Pick<AssistantMessage, "tokens">): TokenBucket => {
  const counts = {
    input: tokens.input || 0,
    output: tokens.output || 0,
    reasoning: tokens.reasoning || 0,
    cacheRead: tokens.cache.read || 0,
    cacheWrite: tokens.cache.write || 0,
  }
  return { ...counts, total: Object.values(counts).reduce((sum, count) => sum + count) }
}

export const getSessionTokenSummary = (messages: ReadonlyArray<Message> = []): SessionTokenSummary | undefined => {
  const buckets = messages
    .flatMap((message) => (message.role === "assistant" ? readBucket(message) : []))
    .filter(({ total }) => total > 0)
  const last = buckets.at(-1)
  if (!last) return undefined
  const sum = (name: keyof TokenBucket) => buckets.reduce((sum, bucket) => sum + bucket[name], 0)
  const input = sum("input")
  const cacheRead = sum("cacheRead")
  return {
    input,
    output: sum("output"),
    reasoning: sum("reasoning"),
    cacheRead,
    cacheWrite: sum("cacheWrite"),
    total: sum("total"),
    steps: buckets.length,
    cacheHitPercent: cacheRead && Math.round((cacheRead / (input + cacheRead)) * 100),
    last,
  }
}

/** The same in every language. */
const scaled = (value: number, unit: number, sign: string, wholeFrom: number) =>
  (value / unit).toFixed(value < wholeFrom ? 1 : 0).replace(/\.0$/, "") + sign

/** "950", "1.2K", "120K", "3.4M". */
export const formatCompactCount = (value: number, locale = "en"): string => {
  if (!Number.isFinite(value) || value < 0) return "0"
  if (value < 1e3) return Math.round(value).toLocaleString(locale)
  return value < 1e6 ? scaled(value, 1e3, "K", 1e5) : scaled(value, 1e6, "M", 1e7)
}

/** "12.3", "1,234", "12.3K". */
export const formatCompactCredits = (value: number, locale = "en"): string => {
  if (!Number.isFinite(value) || value < 0) return "0"
  return value < 1e4
    ? value.toLocaleString(locale, { maximumFractionDigits: value < 100 ? 1 : 0 })
    : scaled(value, 1e3, "K", 1e5)
}

/** How many more steps the balance pays for at the session's pace. */
export const estimateRemainingSteps = (left = -1, sessionSpent = 0, sessionSteps = 0): number | undefined =>
  left < 0 || sessionSpent <= 0 || sessionSteps <= 0 ? undefined : Math.floor(left / (sessionSpent / sessionSteps))
