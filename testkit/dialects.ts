// One conversation with three providers, each of which speaks a dialect of its own.
import { Effect, Stream } from "effect"
import { mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { Agent } from "../contract/agent.ts"
import type { AssistantMessage, Part, UserMessage, WithParts } from "../contract/message.ts"
import { LLMEvent } from "../server/llm/event.ts"
import { LLM } from "../server/llm/llm.ts"
import type { LLMInput } from "../server/llm/llm.ts"
import { Provider } from "../server/llm/provider.ts"
import { toModelMessages } from "../server/llm/to-model-messages.ts"
import { CurrentInstance } from "../server/runtime/instance.ts"

export const dialects = {
  chat: { npm: "@ai-sdk/openai-compatible", model: "glm" },
  messages: { npm: "@ai-sdk/anthropic", model: "claude-sonnet-4-5" },
  responses: { npm: "@ai-sdk/openai", model: "gpt-5.2" },
} as const
export type DialectName = keyof typeof dialects

/** Runs the task in a directory whose configuration has a provider for each dialect, named like it. */
export const withDialects = (url: string, options: object = {}) => {
  const directory = mkdtempSync(join(tmpdir(), "dialects-"))
  const entry = ({ npm, model }: (typeof dialects)[DialectName]) => ({
    npm,
    options: { baseURL: url, apiKey: "sk-test", ...options },
    models: {
      [model]: {
        reasoning: true,
        modalities: { input: ["text", "image"], output: ["text"] },
        limit: { context: 200_000, output: 32_000 },
      },
    },
  })
  const provider = Object.fromEntries(Object.entries(dialects).map(([name, dialect]) => [name, entry(dialect)]))
  writeFileSync(join(directory, "kestrune.json"), JSON.stringify({ provider }))
  const project = { id: "global", worktree: directory, sandboxes: [], time: { created: 0, updated: 0 } }
  return Effect.provideService(CurrentInstance, { directory, worktree: directory, project })
}

export const agent: Agent = {
  name: "test",
  mode: "primary",
  native: true,
  prompt: "Be brief.",
  options: {},
  permission: [],
}

const ids = { sessionID: "ses_1", messageID: "msg_1" } as const
export const pixel =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=="
const question = (model: UserMessage["model"]): WithParts<UserMessage> => ({
  info: { id: "msg_0", sessionID: "ses_1", role: "user", time: { created: 0 }, agent: "test", model },
  parts: [
    { ...ids, id: "prt_0", type: "text", text: "What is in this picture, and what is the weather like there? 🌦️" },
    { ...ids, id: "prt_1", type: "file", mime: "image/png", url: pixel, filename: "pixel.png" },
  ],
})

export const weather: LLMInput["tools"] = {
  weather: {
    description: "The weather of a city",
    inputSchema: { type: "object", properties: { city: { type: "string" } }, required: ["city"] },
    execute: async (input) => ({
      title: "Weather",
      metadata: {},
      output: `22 degrees in ${(input as { city: string }).city}`,
    }),
  },
}

/** Streams one answer to the conversation so far. */
export const ask = (dialect: DialectName, history: ReadonlyArray<WithParts> = [], rest: Partial<LLMInput> = {}) =>
  Stream.unwrap(
    Effect.gen(function* () {
      const model = yield* (yield* Provider).getModel(dialect, dialects[dialect].model)
      const first = question({ providerID: model.providerID, modelID: model.id })
      return (yield* LLM).stream({
        ...{ sessionID: "ses_1", model, agent, user: first.info, system: [], tools: weather },
        messages: toModelMessages([first, ...history], model),
        ...rest,
      })
    }),
  )

/** What the answer would be stored as. */
export const answer = (dialect: DialectName, events: ReadonlyArray<LLMEvent>): WithParts<AssistantMessage> => {
  const parts: Part[] = []
  const add = (part: object) => parts.push({ ...ids, id: `prt_${parts.length}`, ...part } as unknown as Part)
  const change = (index: number, fields: object) => (parts[index] = { ...parts[index]!, ...fields } as Part)
  const time = { start: 0, end: 1 }
  for (const event of events) {
    const metadata = "providerMetadata" in event && event.providerMetadata ? { metadata: event.providerMetadata } : {}
    const last = parts.length - 1
    const before = parts[last]
    if (LLMEvent.is.textStart(event)) add({ type: "text", text: "", ...metadata })
    if (LLMEvent.is.reasoningStart(event)) add({ type: "reasoning", text: "", time, ...metadata })
    if (LLMEvent.is.textDelta(event) || LLMEvent.is.reasoningDelta(event))
      change(last, { text: (before as { text: string }).text + event.text, ...metadata })
    if (LLMEvent.is.textEnd(event) || LLMEvent.is.reasoningEnd(event)) change(last, metadata)
    if (LLMEvent.is.toolCall(event))
      add({ type: "tool", callID: event.id, tool: event.name, state: event.input, ...metadata })
    if (LLMEvent.is.toolResult(event)) {
      const index = parts.findIndex((part) => part.type === "tool" && part.callID === event.id)
      const { state: input } = parts[index] as unknown as { state: object }
      change(index, { state: { status: "completed", input, time, ...(event.result as object) } })
    }
  }
  const zero = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } }
  return {
    info: {
      ...{ id: "msg_1", sessionID: "ses_1", role: "assistant", parentID: "msg_0", mode: "test", agent: "test" },
      ...{ path: { cwd: "/", root: "/" }, cost: 0, tokens: zero, time: { created: 0 }, finish: "tool-calls" },
      ...{ providerID: dialect, modelID: dialects[dialect].model },
    },
    parts,
  }
}
