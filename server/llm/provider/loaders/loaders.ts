import { selectCopilotLanguageModel } from "../provider-choices.ts"
import { azure } from "./azure.ts"
import { bedrock } from "./bedrock.ts"
import { cloudflare } from "./cloudflare.ts"
import { gitlab } from "./gitlab.ts"
import type { Loader } from "./loader.ts"
import { snowflake } from "./snowflake.ts"
import { vertex } from "./vertex.ts"

const copilot: Loader = () => ({
  autoload: false,
  getModel: (adapter, id, _, model) => selectCopilotLanguageModel(adapter, id, model.api.endpoint),
})

/** By the provider's id. */
export const customLoaders: Readonly<Record<string, Loader>> = {
  "amazon-bedrock": bedrock,
  azure,
  "cloudflare-ai-gateway": cloudflare,
  "github-copilot": copilot,
  gitlab,
  "google-vertex": vertex,
  "google-vertex-anthropic": vertex,
  "snowflake-cortex": snowflake,
}
