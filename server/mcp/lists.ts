// What servers list besides their tools.
import type { Client } from "@modelcontextprotocol/sdk/client/index.js"
import type { Prompt, Resource, ResourceTemplate } from "@modelcontextprotocol/sdk/types.js"
import { paginate } from "./paginate.ts"

export type Request<A> = (
  client: Client,
  options: { readonly timeout: number; readonly signal?: AbortSignal },
) => Promise<A>

export interface List<Item> {
  readonly label: string
  readonly capability: "prompts" | "resources"
  readonly items: Request<Item[]>
  readonly keyOf?: (item: Item) => string
}

export const promptList: List<Prompt> = {
  label: "prompts",
  capability: "prompts",
  items: (client, { timeout }) =>
    paginate(
      (params) => client.listPrompts(params, { timeout }),
      ({ prompts }) => prompts,
    ),
}

export const resourceList: List<Resource> = {
  label: "resources",
  capability: "resources",
  items: (client, { timeout }) =>
    paginate(
      (params) => client.listResources(params, { timeout }),
      ({ resources }) => resources,
    ),
  keyOf: ({ uri }) => uri,
}

export const templateList: List<ResourceTemplate> = {
  label: "resource templates",
  capability: "resources",
  items: (client, { timeout }) =>
    paginate(
      (params) => client.listResourceTemplates(params, { timeout }),
      ({ resourceTemplates }) => resourceTemplates,
    ),
  keyOf: ({ uriTemplate }) => uriTemplate,
}
