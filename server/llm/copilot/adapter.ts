// Copilot speaks two of OpenAI's dialects on one address. The general adapters do the talking; chat.ts and responses.ts
// hold what differs.
import { createOpenAI } from "@ai-sdk/openai"
import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import { copilotChat } from "./chat.ts"
import { copilotResponses } from "./responses.ts"

interface CopilotOptions {
  readonly baseURL?: string
  readonly apiKey?: string
  readonly headers?: Record<string, string>
  /** The provider's id. */
  readonly name?: string
  readonly fetch?: typeof fetch
}

export const createOpenaiCompatible = (options: CopilotOptions = {}) => {
  const { name = "openai-compatible", apiKey, headers, fetch } = options
  const baseURL = (options.baseURL ?? "https://api.openai.com/v1").replace(/\/$/, "")
  if (!baseURL) throw new Error("baseURL is required")
  const shared = { name, baseURL, headers, fetch }
  const compatible = createOpenAICompatible({ ...shared, apiKey, includeUsage: true })
  // without a key of its own this adapter would send the user's OPENAI_API_KEY
  const openai = createOpenAI({ ...shared, apiKey: apiKey ?? "" })

  const chat = (id: string) => copilotChat(compatible.chatModel(id))
  const responses = (id: string) => copilotResponses(openai.responses(id))
  return Object.assign((id: string) => chat(id), { languageModel: chat, chat, responses })
}
