// GitLab's adapter doesn't come with the server: the user's configuration names its package.
import type { LanguageModelV4 } from "@ai-sdk/provider"
import { ModelID, ProviderID } from "../../../../contract/model.ts"
import type { ProviderModel } from "../../../../contract/model.ts"
import { llmSettings } from "../../settings.ts"
import type { Options } from "../../transform/merge.ts"
import { firstText, gitlabFeatureFlags, gitlabHeaders, isWorkflow } from "../provider-choices.ts"
import { storedKey } from "./loader.ts"
import type { Loader } from "./loader.ts"

interface Discovered {
  readonly id: string
  readonly name: string
  readonly ref: string
  readonly context: number
  readonly output: number
}

export interface GitLabPackage {
  readonly VERSION?: string
  readonly isWorkflowModel: (id: string) => boolean
  readonly discoverWorkflowModels: (
    instance: { instanceUrl: string; getHeaders: () => Record<string, string> },
    options: { workingDirectory: string },
  ) => Promise<{ readonly models: ReadonlyArray<Discovered> }>
}

interface GitLabAdapter {
  readonly agenticChat: (id: string, options: Options) => LanguageModelV4
  readonly workflowChat: (id: string, options: Options) => LanguageModelV4 & { selectedModelRef?: string }
}

export const gitlab: Loader = ({ options }, { auth, config, directory, env, loadPackage }) => {
  const instanceUrl = firstText(env.GITLAB_INSTANCE_URL) ?? llmSettings.hosts.gitlab
  const stored = auth?.type === "oauth" ? auth.access : storedKey(auth)
  const apiKey = firstText(stored, env.GITLAB_TOKEN)
  const featureFlags = gitlabFeatureFlags(options.featureFlags)
  const npm = config.provider?.gitlab?.npm ?? "gitlab-ai-provider"
  const load = async (name: string) => (await loadPackage(name)) as unknown as GitLabPackage

  return {
    autoload: apiKey !== undefined,
    options: {
      instanceUrl,
      ...(apiKey && { apiKey }),
      aiGatewayHeaders: gitlabHeaders(options.aiGatewayHeaders),
      featureFlags,
    },
    getModel: async (adapter, id, given, model) =>
      gitlabModel(await load(model.api.npm), adapter, id, { ...given, aiGatewayHeaders: options.aiGatewayHeaders }),

    discoverModels: async () => {
      if (!stored) return {}
      const getHeaders = (): Record<string, string> =>
        auth?.type === "api" ? { "PRIVATE-TOKEN": stored } : { Authorization: `Bearer ${stored}` }
      const { discoverWorkflowModels } = await load(npm)
      const { models } = await discoverWorkflowModels({ instanceUrl, getHeaders }, { workingDirectory: directory })
      return Object.fromEntries(models.map((found) => [found.id, workflowModel(found, instanceUrl, npm)]))
    },
  }
}

export const gitlabModel = (module: GitLabPackage, adapter: object, id: string, options: Options) => {
  const { workflowDefinition, workflowRef } = options
  const gitlab = adapter as GitLabAdapter
  const featureFlags = gitlabFeatureFlags(options.featureFlags)
  if (!isWorkflow("gitlab", id))
    return gitlab.agenticChat(id, {
      aiGatewayHeaders: gitlabHeaders(options.aiGatewayHeaders, module.VERSION),
      featureFlags,
    })
  const model = gitlab.workflowChat(module.isWorkflowModel(id) ? id : "duo-workflow", {
    featureFlags,
    ...(typeof workflowDefinition === "string" && { workflowDefinition }),
  })
  if (typeof workflowRef === "string") model.selectedModelRef = workflowRef
  return model
}

const workflowModel = ({ id, name, ref, context, output }: Discovered, url: string, npm: string): ProviderModel => {
  const textOnly = { text: true, audio: false, image: false, video: false, pdf: false }
  return {
    id: ModelID.make(id),
    providerID: ProviderID.make("gitlab"),
    name: `Agent Platform (${name})`,
    family: "",
    api: { id, url, npm },
    status: "active",
    headers: {},
    options: { workflowRef: ref },
    cost: { input: 0, output: 0, cache: { read: 0, write: 0 } },
    limit: { context, output },
    capabilities: {
      temperature: false,
      reasoning: true,
      attachment: true,
      toolcall: true,
      input: { ...textOnly, image: true, pdf: true },
      output: textOnly,
      interleaved: false,
    },
    release_date: "",
    variants: {},
  }
}
