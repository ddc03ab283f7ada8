// What servers list besides their tools.
import type { Client } from "@modelcontextprotocol/sdk/client/index.js"
import type { Prompt, Resource, ResourceTemplate } from "@modelcontextprotocol/sdk/types.js"
import { byPromptKey, byResourceKey } from "./keys.ts"
import { paginate } from "./paginate.ts"

export type Request<A> = (
  client: Client,
  options: { readonly timeout: number; readonly signal?: AbortSignal },
) => Promise<A>

/** Items of several servers; `client` is the server's name. */
export type Listed<Item> = Readonly<Record<string, Item & { readonly client: string }>>

export interface List<Item> {
  readonly label: string
  readonly capability: "prompts" | "resources"
  readonly items: Request<Item[]>
  readonly byKey: (items: ReadonlyArray<Item & { readonly client: string }>) => Listed<Item>
}

export const promptList: List<Prompt> = {
  label: "prompts",
  capability: "prompts",
  byKey: byPromptKey,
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
  byKey: byResourceKey(({ uri }) => uri),
}

export const templateList: List<ResourceTemplate> = {
  label: "resource templates",
  capability: "resources",
  items: (client, { timeout }) =>
    paginate(
      (params) => client.listResourceTemplates(params, { timeout }),
      ({ resourceTemplates }) => resourceTemplates,
    ),
  byKey: byResourceKey(({ uriTemplate }) => uriTemplate),
}
