// Reasoning levels that the user can pick beside a model, each as request options for the model's adapter.
import type { ModelConfig } from "../../../contract/config.ts"
import type { ProviderModel } from "../../../contract/model.ts"
import { llmSettings } from "../settings.ts"
import { GEMINI_2_5_RE, hasAdaptiveEfforts, isKimi, isLegacyGemini, isOpus45, omitsThinking } from "./families.ts"
import type { Options } from "./merge.ts"
import { INCLUDE_ENCRYPTED_REASONING } from "./options.ts"

type Variants = Readonly<Record<string, Options>>
/** What decides on them. */
type Target = Omit<ProviderModel, "variants">

const WIDELY_SUPPORTED_EFFORTS = ["low", "medium", "high"]
const OPENAI_GPT5_1_EFFORTS = ["none", "low", "medium", "high"]
const OPENAI_GPT5_2_PLUS_EFFORTS = ["none", "low", "medium", "high", "xhigh"]
const OPENAI_GPT5_PRO_EFFORTS = ["high"]
const OPENAI_GPT5_PRO_2_PLUS_EFFORTS = ["medium", "high", "xhigh"]
const OPENAI_GPT5_CHAT_EFFORTS = ["medium"]
const OPENAI_GPT5_CODEX_XHIGH_EFFORTS = ["low", "medium", "high", "xhigh"]
const OPENAI_GPT5_CODEX_3_PLUS_EFFORTS = ["none", "low", "medium", "high", "xhigh"]

const GPT5_FAMILY_RE = /(?:^|\/)gpt-5(?:[.-]|$)/
const GPT5_VERSION_RE = /(?:^|\/)gpt-5[.-](\d+)(?:[.-]|$)/
const GPT5_PRO_RE = /(?:^|\/)gpt-5[.-]?pro(?:[.-]|$)/
const GPT5_VERSIONED_PRO_RE = /(?:^|\/)gpt-5[.-]\d+[.-]pro(?:[.-]|$)/
/** From when on OpenAI's models take these efforts. */
const noneSince = "2025-11-13"
const xhighSince = "2025-12-11"

const collect = (names: ReadonlyArray<string>, make: (name: string) => Options | undefined): Variants =>
  Object.fromEntries(names.flatMap((name) => (make(name) ? [[name, make(name)!]] : [])))
const nonEmptyVariants = (variants: Variants): Variants =>
  Object.fromEntries(Object.entries(variants).filter(([, options]) => Object.keys(options).length > 0))

/** From the controls that a catalogue or the configuration declares; nothing when it declares none. */
export const reasoningVariants = (
  { reasoning_options: controls }: Pick<ModelConfig, "reasoning_options">,
  model: Target,
): Variants | undefined => {
  if (!controls) return undefined
  if (controls.length === 0) return {}
  const effort = controls.find(({ type }) => type === "effort")
  if (effort?.type === "effort")
    return collect(
      effort.values.filter((value) => value !== null),
      (value) => reasoningEffort(model, value),
    )
  const toggle = controls.some(({ type }) => type === "toggle") ? reasoningToggle(model) : {}
  const budget = controls.find(({ type }) => type === "budget_tokens")
  if (budget?.type === "budget_tokens")
    return nonEmptyVariants({ ...toggle, ...budgetVariants(model, budget.min, budget.max) })
  return nonEmptyVariants(toggle)
}

/** For models of which nobody says what they accept. */
export const familyVariants = (model: Target): Variants => {
  if (!model.capabilities.reasoning) return {}
  const { id, npm } = model.api
  const name = id.toLowerCase()
  const efforts = (names: ReadonlyArray<string>) => collect(names, (effort) => reasoningEffort(model, effort))
  // first of all without thinking: titles take the first variant, and a budget would be spent on each of them
  const orNone = (variants: Variants) => nonEmptyVariants({ ...reasoningToggle(model), ...variants })
  if (npm === "@ai-sdk/google" || npm === "@ai-sdk/google-vertex") {
    const variants = googleThinkingVariants(model)
    return GEMINI_2_5_RE.test(id) && name.includes("flash") ? orNone(variants) : variants
  }
  if (name.includes("claude")) {
    if (hasAdaptiveEfforts(id))
      return efforts([...WIDELY_SUPPORTED_EFFORTS, ...(omitsThinking(id) ? ["xhigh"] : []), "max"])
    return isOpus45(id) ? efforts(WIDELY_SUPPORTED_EFFORTS) : orNone(budgetVariants(model, 1024))
  }
  if (/(?:^|\/)(?:gpt-\d|o\d)/.test(name)) return efforts(openaiReasoningEfforts(id, model.release_date))
  const known =
    name.includes("gpt-oss") || npm === "@openrouter/ai-sdk-provider" || (isKimi(model) && npm === "@ai-sdk/anthropic")
  return known ? efforts(WIDELY_SUPPORTED_EFFORTS) : {}
}

export const budgetVariants = (model: Target, min = 0, max = Infinity): Variants => {
  const top = Math.min(max, model.limit.output - 1, llmSettings.outputTokenMax - 1)
  if (top <= 0) return {}
  const high = Math.min(Math.max(Math.floor((top + 1) / 2), min), top)
  return collect(["high", "max"], (name) => reasoningBudget(model, name === "high" ? high : top))
}

/** How to switch reasoning off. */
const reasoningToggle = ({ api, providerID }: Target): Variants => {
  const off: Readonly<Record<string, Options>> = {
    "@ai-sdk/anthropic": { thinking: { type: "disabled" } },
    "@ai-sdk/google-vertex/anthropic": { thinking: { type: "disabled" } },
    "@ai-sdk/google": { thinkingConfig: { thinkingBudget: 0, includeThoughts: false } },
    "@ai-sdk/google-vertex": { thinkingConfig: { thinkingBudget: 0, includeThoughts: false } },
    "@ai-sdk/alibaba": { enableThinking: false },
    "@openrouter/ai-sdk-provider": { reasoning: { enabled: false } },
  }
  const compatible = /zai|zhipuai|moonshot|deepseek/.test(providerID)
    ? { thinking: { type: "disabled" } }
    : /alibaba/.test(providerID) && { enable_thinking: false }
  return { none: off[api.npm] ?? (api.npm === "@ai-sdk/openai-compatible" && compatible ? compatible : {}) }
}

const summarized = { type: "adaptive", display: "summarized" }
const isSAP = (npm: string) => npm.includes("sap-ai-provider")
const plainEffort: ReadonlyArray<string> = [
  "@ai-sdk/openai-compatible",
  "@ai-sdk/xai",
  "@ai-sdk/mistral",
  "@ai-sdk/groq",
  "@ai-sdk/cerebras",
  "@ai-sdk/deepinfra",
  "@ai-sdk/togetherai",
  "venice-ai-sdk-provider",
  "ai-gateway-provider",
  "merge-gateway-ai-sdk-provider",
]

/** The options of one effort level; nothing when the adapter has no such control. */
export const reasoningEffort = (model: Target, effort: string): Options | undefined => {
  const { npm } = model.api
  const { id } = model
  const openai = { reasoningEffort: effort, reasoningSummary: "auto", include: INCLUDE_ENCRYPTED_REASONING }
  const google = { thinkingConfig: { includeThoughts: true, thinkingLevel: effort } }
  if (plainEffort.includes(npm)) return { reasoningEffort: effort }
  if (isSAP(npm)) {
    if (!id.includes("anthropic")) return { modelParams: { reasoning_effort: effort } }
    return { modelParams: { thinking: summarized, output_config: { effort } } }
  }
  switch (npm) {
    case "@openrouter/ai-sdk-provider":
      return { reasoning: { effort } }
    case "@ai-sdk/anthropic":
    case "@ai-sdk/google-vertex/anthropic":
      return anthropicEffort(model, effort) ?? { effort }
    case "@ai-sdk/google":
    case "@ai-sdk/google-vertex":
      return google
    case "@ai-sdk/amazon-bedrock":
      return bedrockEffort(model, effort)
    case "@ai-sdk/gateway":
      if (id.includes("anthropic")) return { thinking: summarized, effort }
      return id.includes("google") ? google : { reasoningEffort: effort }
    case "@ai-sdk/github-copilot":
      if (id.includes("gemini")) return undefined
      return id.includes("claude") ? { reasoningEffort: effort } : openai
    case "@ai-sdk/openai":
    case "@ai-sdk/amazon-bedrock/mantle":
    case "@ai-sdk/azure":
      return openai
    case "gitlab-ai-provider":
      if (model.family?.startsWith("gpt")) return { reasoningEffort: effort }
      return model.family?.startsWith("claude") ? { thinking: { type: "adaptive", effort } } : undefined
    default:
      return undefined
  }
}

const adaptive = (id: string) => (omitsThinking(id) ? summarized : { type: "adaptive" })
const opus45Budget = ({ limit }: Target) => Math.min(16_000, Math.floor(limit.output / 2 - 1))

const bedrockEffort = (model: Target, effort: string): Options | undefined => {
  const { id } = model.api
  if (hasAdaptiveEfforts(id)) return { reasoningConfig: { ...adaptive(id), maxReasoningEffort: effort } }
  const budgetTokens = isOpus45(id) ? { budgetTokens: opus45Budget(model) } : undefined
  if (!budgetTokens && id.includes("anthropic")) return undefined
  return { reasoningConfig: { type: "enabled", ...budgetTokens, maxReasoningEffort: effort } }
}

/** For adapters of the Anthropic protocol. */
export const anthropicEffort = (model: Target, effort: string): Options | undefined => {
  const { id } = model.api
  if (isOpus45(id)) return { thinking: { type: "enabled", budgetTokens: opus45Budget(model) }, effort }
  if (isKimi(model)) return { thinking: summarized, effort }
  return hasAdaptiveEfforts(id) ? { thinking: adaptive(id), effort } : undefined
}

/** The options of one budget of thinking tokens; nothing when the adapter has no such control. */
export const reasoningBudget = ({ id, api }: Target, budget: number): Options | undefined => {
  const anthropic = { thinking: { type: "enabled", budgetTokens: budget } }
  const google = { thinkingConfig: { includeThoughts: true, thinkingBudget: budget } }
  if (isSAP(api.npm)) {
    if (id.includes("anthropic")) return { modelParams: { thinking: { type: "enabled", budget_tokens: budget } } }
    return id.includes("gemini") ? { modelParams: google } : undefined
  }
  switch (api.npm) {
    case "@openrouter/ai-sdk-provider":
      return { reasoning: { max_tokens: budget } }
    case "@ai-sdk/anthropic":
    case "@ai-sdk/google-vertex/anthropic":
      return anthropic
    case "@ai-sdk/google":
    case "@ai-sdk/google-vertex":
      return google
    case "@ai-sdk/amazon-bedrock":
      return { reasoningConfig: { type: "enabled", budgetTokens: budget } }
    case "@ai-sdk/gateway":
      if (id.includes("anthropic")) return anthropic
      return id.includes("google") ? google : undefined
    case "@ai-sdk/cohere":
      return { thinking: { type: "enabled", tokenBudget: budget } }
    case "@ai-sdk/alibaba":
      return { enableThinking: true, thinkingBudget: budget }
    default:
      return undefined
  }
}

export const openaiReasoningEfforts = (apiId: string, releaseDate: string): ReadonlyArray<string> => {
  const id = apiId.toLowerCase()
  const family = GPT5_FAMILY_RE.test(id)
  if (id.includes("deep-research")) return ["medium"]
  if (family && id.includes("-chat")) return OPENAI_GPT5_CHAT_EFFORTS
  if (GPT5_PRO_RE.test(id)) return OPENAI_GPT5_PRO_EFFORTS
  const version = Number(GPT5_VERSION_RE.exec(id)?.[1] ?? 0)
  if (family && id.includes("codex")) {
    if (version >= 3) return OPENAI_GPT5_CODEX_3_PLUS_EFFORTS
    return version === 2 || id.includes("codex-max") ? OPENAI_GPT5_CODEX_XHIGH_EFFORTS : WIDELY_SUPPORTED_EFFORTS
  }
  // a version of four digits is a date
  if (version > 0 && version < 1000) {
    if (GPT5_VERSIONED_PRO_RE.test(id)) return OPENAI_GPT5_PRO_2_PLUS_EFFORTS
    return version === 1 ? OPENAI_GPT5_1_EFFORTS : OPENAI_GPT5_2_PLUS_EFFORTS
  }
  return [
    ...(releaseDate >= noneSince ? ["none"] : []),
    ...(family ? ["minimal"] : []),
    ...WIDELY_SUPPORTED_EFFORTS,
    ...(releaseDate >= xhighSince ? ["xhigh"] : []),
  ]
}

export const googleThinkingVariants = ({ api: { id } }: Target): Variants => {
  const thinking = (config: Options) => ({ thinkingConfig: { includeThoughts: true, ...config } })
  if (GEMINI_2_5_RE.test(id))
    return {
      high: thinking({ thinkingBudget: 16_000 }),
      max: thinking({ thinkingBudget: id.includes("pro") ? 32_768 : 24_576 }),
    }
  if (isLegacyGemini(id)) return {}
  const levels = id.includes("flash") ? ["minimal", ...WIDELY_SUPPORTED_EFFORTS] : WIDELY_SUPPORTED_EFFORTS
  return collect(id.includes("gemini-3-pro") ? ["low", "high"] : levels, (thinkingLevel) => thinking({ thinkingLevel }))
}
