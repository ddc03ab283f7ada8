// What model services say in ways of their own, and what the user should get of it. A new habit is a new row.
import type { Answer } from "./model-server.ts"

interface Habit {
  readonly says: Answer
  /** The stored error's name and a piece of its text, and whether the request is sent again by itself. */
  readonly gets: readonly [name: "APIError" | "ContextOverflowError", text: string, again: boolean]
}

const refusal = (status: number, message: string, more: object = {}): Answer => ({
  status,
  body: { error: { message, ...more } },
})
const page = "<!doctype html><html><title>Sign in</title></html>"
const html = { "content-type": "text/html" }

export const serviceHabits: Record<string, Habit> = {
  "a limit of this minute, worded like a long conversation": {
    says: refusal(429, "Too many tokens, please wait before trying again."),
    gets: ["APIError", "Too many tokens", true],
  },
  "a conversation that is too long": {
    says: refusal(400, "prompt is too long: 210000 tokens > 200000 maximum"),
    gets: ["ContextOverflowError", "prompt is too long", false],
  },
  "a conversation that a gateway finds too long": {
    says: refusal(413, "Payload Too Large"),
    gets: ["ContextOverflowError", "Payload Too Large", false],
  },
  "an error under the status of success": {
    says: refusal(200, "Your account has no balance"),
    gets: ["APIError", "Your account has no balance", false],
  },
  "a page in place of the answer": {
    says: { status: 200, headers: html, body: page },
    gets: ["APIError", "A web page came instead of an answer", false],
  },
  "a company's proxy": {
    says: { status: 401, headers: html, body: page },
    gets: ["APIError", "blocked by a gateway or proxy", false],
  },
  "an account without credit, under the status of a limit": {
    says: refusal(429, "You exceeded your current quota", { code: "insufficient_quota" }),
    gets: ["APIError", "exceeded your current quota", false],
  },
  "a limit that ends tomorrow": {
    says: { ...refusal(429, "Limit reached"), headers: { "retry-after": "18000" } },
    gets: ["APIError", "can be asked again in 5 hours", false],
  },
  "too much to do": {
    says: refusal(503, "Overloaded"),
    gets: ["APIError", "Overloaded", true],
  },
}
