// What works with nothing but an API key and without the net. Written by hand, and only what is certain: a price that is
// missing counts as 0, a wrong one would mislead. The newest models have the limits that their predecessors had.
import type { QuorbaModel, QuorbaProvider } from "./quorba.ts"

type Price = readonly [input: number, output: number, cacheRead: number, cacheWrite?: number]

const cost = ([input, output, cache_read, cache_write = 0]: Price) => ({ input, output, cache_read, cache_write })
const efforts = (...values: string[]) => [{ type: "effort" as const, values }]
const record = (models: ReadonlyArray<QuorbaModel>) => Object.fromEntries(models.map((model) => [model.id, model]))

const claude = (id: string, name: string, output: number, price?: Price, rest: Partial<QuorbaModel> = {}) => ({
  id,
  name,
  family: id.split("-").slice(0, 2).join("-"),
  reasoning: true,
  attachment: true,
  temperature: !rest.reasoning_options,
  modalities: { input: ["text", "image", "pdf"], output: ["text"] },
  limit: { context: 200_000, output },
  ...(price && { cost: cost(price) }),
  ...rest,
})
const adaptive = { reasoning_options: efforts("low", "medium", "high", "xhigh", "max") }

const gpt = (id: string, name: string, family: string, price?: Price, rest: Partial<QuorbaModel> = {}) => ({
  id,
  name,
  family,
  reasoning: true,
  attachment: true,
  modalities: { input: ["text", "image", "pdf"], output: ["text"] },
  limit: { context: 400_000, input: 272_000, output: 128_000 },
  ...(price && { cost: cost(price) }),
  ...rest,
})

const chat = (id: string, name: string, reasoning: boolean, output: number) => ({
  id,
  name,
  family: "deepseek",
  reasoning,
  temperature: !reasoning,
  modalities: { input: ["text"], output: ["text"] },
  limit: { context: 128_000, output },
})

export const shippedCatalogue: Readonly<Record<string, QuorbaProvider>> = {
  anthropic: {
    id: "anthropic",
    name: "Anthropic",
    env: ["ANTHROPIC_API_KEY"],
    npm: "@ai-sdk/anthropic",
    models: record([
      claude("claude-opus-5-5", "Claude Opus 5.5", 128_000, undefined, adaptive),
      claude("claude-sonnet-5-5", "Claude Sonnet 5.5", 128_000, undefined, adaptive),
      claude("claude-haiku-5-5", "Claude Haiku 5.5", 128_000, undefined, adaptive),
      claude("claude-opus-4-6", "Claude Opus 4.6", 128_000, [5, 25, 0.5, 6.25]),
      claude("claude-sonnet-4-6", "Claude Sonnet 4.6", 64_000, [3, 15, 0.3, 3.75]),
      claude("claude-opus-4-5", "Claude Opus 4.5", 64_000, [5, 25, 0.5, 6.25], { release_date: "2025-11-24" }),
      claude("claude-sonnet-4-5", "Claude Sonnet 4.5", 64_000, [3, 15, 0.3, 3.75], { release_date: "2025-09-29" }),
      claude("claude-haiku-4-5", "Claude Haiku 4.5", 64_000, [1, 5, 0.1, 1.25], { release_date: "2025-10-15" }),
    ]),
  },
  openai: {
    id: "openai",
    name: "OpenAI",
    env: ["OPENAI_API_KEY"],
    npm: "@ai-sdk/openai",
    models: record([
      gpt("gpt-6.2-sol", "GPT-6.2 Sol", "gpt", undefined, adaptive),
      gpt("gpt-5.2", "GPT-5.2", "gpt", [1.75, 14, 0.175], { release_date: "2025-12-11" }),
      gpt("gpt-5.1", "GPT-5.1", "gpt", [1.25, 10, 0.125], { release_date: "2025-11-13" }),
      gpt("gpt-5", "GPT-5", "gpt", [1.25, 10, 0.125], { release_date: "2025-08-07" }),
      gpt("gpt-5-mini", "GPT-5 mini", "gpt-mini", [0.25, 2, 0.025], { release_date: "2025-08-07" }),
      gpt("gpt-5-nano", "GPT-5 nano", "gpt-nano", [0.05, 0.4, 0.005], { release_date: "2025-08-07" }),
      gpt("gpt-4.1", "GPT-4.1", "gpt", [2, 8, 0.5], {
        release_date: "2025-04-14",
        reasoning: false,
        temperature: true,
        limit: { context: 1_047_576, output: 32_768 },
      }),
    ]),
  },
  deepseek: {
    id: "deepseek",
    name: "DeepSeek",
    env: ["DEEPSEEK_API_KEY"],
    api: "https://api.deepseek.com",
    models: record([
      chat("deepseek-chat", "DeepSeek Chat", false, 8_192),
      chat("deepseek-reasoner", "DeepSeek Reasoner", true, 32_768),
    ]),
  },
}
