// Models for tests: one that can do everything, from the adapter package and the id that matter.
import type { ProviderModel } from "../contract/model.ts"
import { fromQuorbaModel } from "../server/llm/quorba.ts"
import type { QuorbaModel } from "../server/llm/quorba.ts"

export const makeModel = (
  id: string,
  {
    providerID = "local",
    npm = "@ai-sdk/openai-compatible",
    ...rest
  }: Partial<QuorbaModel> & { providerID?: string; npm?: string } = {},
): ProviderModel =>
  fromQuorbaModel(
    { id: providerID, name: providerID, npm },
    {
      id,
      name: id,
      temperature: true,
      reasoning: true,
      attachment: true,
      modalities: { input: ["text", "image", "pdf"], output: ["text"] },
      limit: { context: 200_000, output: 32_000 },
      ...rest,
    },
  )
