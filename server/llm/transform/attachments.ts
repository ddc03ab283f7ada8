// Which files a request can carry. One that it can't would make the whole conversation unusable, for as long as it stands there.
import type { Modality, ProviderModel } from "../../../contract/model.ts"

export const mimeToModality = (type: string): Exclude<Modality, "text"> | undefined => {
  if (type.startsWith("application/pdf")) return "pdf"
  return (["image", "audio", "video"] as const).find((modality) => type.startsWith(`${modality}/`))
}

const onlyImages = /^(?!image\/)/
const noSoundOrFilm = /^(?:audio|video)\//
const otherSound = /^audio\/(?!mpeg|mp3|wav)/

/** What adapters refuse, whatever the model reads. Those that aren't named take everything. */
const refused: Readonly<Record<string, RegExp>> = {
  "@ai-sdk/alibaba": onlyImages,
  "@ai-sdk/groq": onlyImages,
  "@ai-sdk/perplexity": onlyImages,
  "@ai-sdk/xai": onlyImages,
  "@ai-sdk/amazon-bedrock": /^audio\//,
  "@ai-sdk/amazon-bedrock/mantle": noSoundOrFilm,
  "@ai-sdk/anthropic": noSoundOrFilm,
  "@ai-sdk/azure": noSoundOrFilm,
  "@ai-sdk/github-copilot": noSoundOrFilm,
  "@ai-sdk/google-vertex/anthropic": noSoundOrFilm,
  "@ai-sdk/mistral": noSoundOrFilm,
  "@ai-sdk/openai": noSoundOrFilm,
  "@ai-sdk/cerebras": otherSound,
  "@ai-sdk/deepinfra": otherSound,
  "@ai-sdk/openai-compatible": otherSound,
  "@ai-sdk/togetherai": otherSound,
  "@ai-sdk/vercel": /^(?:video\/|audio\/(?!mpeg|mp3|wav))/,
  "ai-gateway-provider": otherSound,
  "venice-ai-sdk-provider": /^application\/pdf/,
}

/** Adapters that can put files into a tool's result. For the others they follow as a message. */
export const filesInResults: ReadonlyArray<string> = [
  "@ai-sdk/anthropic",
  "@ai-sdk/google-vertex/anthropic",
  "@ai-sdk/openai",
  "@ai-sdk/azure",
  "@ai-sdk/amazon-bedrock",
  "@ai-sdk/amazon-bedrock/mantle",
]

/** What the model can tell the user when it cannot read a file. */
export const cannotRead = (kind: string, filename?: string) =>
  `ERROR: Cannot read ${filename ? `"${filename}"` : kind} (this model does not support ${kind} input). Inform the user.`

export const attachmentProblem = (model: ProviderModel, mime: string, filename?: string): string | undefined => {
  const modality = mimeToModality(mime)
  const isRead = modality && model.capabilities.input[modality] && !refused[model.api.npm]?.test(mime)
  return modality && !isRead ? cannotRead(modality, filename) : undefined
}
