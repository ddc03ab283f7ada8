// Copilot's Responses endpoint: OpenAI's, with options and metadata under "copilot" and its own table of model families.
import type {
  LanguageModelV4,
  LanguageModelV4CallOptions,
  LanguageModelV4Message,
  SharedV4ProviderOptions,
  SharedV4Warning,
} from "@ai-sdk/provider"

export const getResponsesModelConfig = (modelID: string) => {
  const begins = (...starts: string[]) => starts.some((start) => modelID.startsWith(start))
  const chat = begins("gpt-5-chat")
  const isReasoningModel = !chat && begins("o", "gpt-5", "codex-", "computer-use")
  return {
    isReasoningModel,
    systemMessageMode: !isReasoningModel ? "system" : begins("o1-mini", "o1-preview") ? "remove" : "developer",
    supportsFlexProcessing: !chat && begins("o3", "o4-mini", "gpt-5"),
    supportsPriorityProcessing: !chat && !begins("gpt-5-nano") && begins("gpt-4", "gpt-5", "o3", "o4-mini"),
  }
}

export const copilotResponses = (general: LanguageModelV4): LanguageModelV4 => ({
  specificationVersion: "v4",
  provider: general.provider,
  modelId: general.modelId,
  supportedUrls: { "image/*": [/^https?:\/\//], "application/pdf": [/^https?:\/\//] },
  async doGenerate(call) {
    const { request, warnings } = translate(call, general.modelId)
    const result = await general.doGenerate(request)
    return asCopilot({ ...result, content: result.content.map(asCopilot), warnings: [...result.warnings, ...warnings] })
  },

  async doStream(call) {
    const { request, warnings } = translate(call, general.modelId)
    const result = await general.doStream(request)
    const stream = result.stream.pipeThrough(
      new TransformStream({
        transform: (part, output) =>
          output.enqueue(
            part.type === "stream-start" ? { ...part, warnings: [...part.warnings, ...warnings] } : asCopilot(part),
          ),
      }),
    )
    return { ...result, stream }
  },
})

const translate = (call: LanguageModelV4CallOptions, modelID: string) => {
  const family = getResponsesModelConfig(modelID)
  const { serviceTier, ...options } = call.providerOptions?.copilot ?? {}
  const details =
    serviceTier === "flex" && !family.supportsFlexProcessing
      ? "flex processing is only available for o3, o4-mini, and gpt-5 models"
      : serviceTier === "priority" && !family.supportsPriorityProcessing
        ? "priority processing is only available for supported models (gpt-4, gpt-5, gpt-5-mini, o3, o4-mini) and requires Enterprise access. gpt-5-nano is not supported"
        : undefined
  const warnings: SharedV4Warning[] = details ? [{ type: "unsupported", feature: "serviceTier", details }] : []

  const strict = options.strictJsonSchema === true
  const openai = {
    ...options,
    serviceTier: details ? undefined : serviceTier,
    strictJsonSchema: strict,
    forceReasoning: family.isReasoningModel,
    systemMessageMode: family.systemMessageMode,
  }

  const request: LanguageModelV4CallOptions = {
    ...call,
    prompt: call.prompt.map(({ content, ...message }) => {
      const parts = typeof content === "string" ? content : content.map(asOpenAI)
      return asOpenAI({ ...message, content: parts }) as LanguageModelV4Message
    }),
    tools: call.tools?.map((tool) => (tool.type === "function" ? { ...tool, strict } : tool)),
    providerOptions: { openai },
  }
  return { request, warnings }
}

const asOpenAI = <Target extends { providerOptions?: SharedV4ProviderOptions }>(target: Target): Target => ({
  ...target,
  providerOptions: { openai: target.providerOptions?.copilot ?? {} },
})

const asCopilot = <Target extends object>(target: Target): Target => {
  const copilot = (target as { providerMetadata?: SharedV4ProviderOptions }).providerMetadata?.openai
  return copilot ? { ...target, providerMetadata: { copilot } } : target
}
