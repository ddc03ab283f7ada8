// The adapters that come with the server, each loaded when it is first needed.
import type { LanguageModelV4 } from "@ai-sdk/provider"
import type { Options } from "../transform/merge.ts"

type Constructor = (id: string) => LanguageModelV4

export interface Adapter {
  readonly languageModel: Constructor
  readonly chat?: Constructor
  readonly responses?: Constructor
  readonly messages?: Constructor
}
export type Factory = (options: Options) => Adapter

const compatible = async () => (await import("@ai-sdk/openai-compatible")).createOpenAICompatible

// each package has its own type of options; some make models of the interface's last version, which the client takes too
const factories: Readonly<Record<string, () => Promise<unknown>>> = {
  "@ai-sdk/alibaba": async () => (await import("@ai-sdk/alibaba")).createAlibaba,
  "@ai-sdk/amazon-bedrock": async () => (await import("@ai-sdk/amazon-bedrock")).createAmazonBedrock,
  "@ai-sdk/amazon-bedrock/mantle": async () => (await import("@ai-sdk/amazon-bedrock/mantle")).createBedrockMantle,
  "@ai-sdk/anthropic": async () => (await import("@ai-sdk/anthropic")).createAnthropic,
  "@ai-sdk/azure": async () => (await import("@ai-sdk/azure")).createAzure,
  "@ai-sdk/cerebras": async () => (await import("@ai-sdk/cerebras")).createCerebras,
  "@ai-sdk/cohere": async () => (await import("@ai-sdk/cohere")).createCohere,
  "@ai-sdk/deepinfra": async () => (await import("@ai-sdk/deepinfra")).createDeepInfra,
  "@ai-sdk/gateway": async () => (await import("@ai-sdk/gateway")).createGateway,
  "@ai-sdk/github-copilot": async () => (await import("../copilot/adapter.ts")).createOpenaiCompatible,
  "@ai-sdk/google": async () => (await import("@ai-sdk/google")).createGoogleGenerativeAI,
  "@ai-sdk/google-vertex": async () => (await import("@ai-sdk/google-vertex")).createVertex,
  "@ai-sdk/google-vertex/anthropic": async () =>
    (await import("@ai-sdk/google-vertex/anthropic")).createVertexAnthropic,
  "@ai-sdk/groq": async () => (await import("@ai-sdk/groq")).createGroq,
  "@ai-sdk/mistral": async () => (await import("@ai-sdk/mistral")).createMistral,
  "@ai-sdk/openai": async () => (await import("@ai-sdk/openai")).createOpenAI,
  "@ai-sdk/openai-compatible": compatible,
  "@ai-sdk/perplexity": async () => (await import("@ai-sdk/perplexity")).createPerplexity,
  "@ai-sdk/togetherai": async () => (await import("@ai-sdk/togetherai")).createTogetherAI,
  "@ai-sdk/vercel": async () => (await import("@ai-sdk/vercel")).createVercel,
  "@ai-sdk/xai": async () => (await import("@ai-sdk/xai")).createXai,
  "@llmgateway/ai-sdk-provider": async () => (await import("@llmgateway/ai-sdk-provider")).createLLMGateway,
  "@openrouter/ai-sdk-provider": async () => (await import("@openrouter/ai-sdk-provider")).createOpenRouter,
  // Cloudflare's gateway at a configured address; without one, loaders/cloudflare.ts makes its models
  "ai-gateway-provider": compatible,
  "venice-ai-sdk-provider": async () => (await import("venice-ai-sdk-provider")).createVenice,
}

export const builtInAdapters = factories as Readonly<Record<string, () => Promise<Factory>>>
