// What the stores ask a server for, each kind under its key in the query cache that all servers share.
import type { Config } from "../../contract/config.ts"
import type { Paths } from "../../contract/operations/instance.ts"
import { pathKey } from "../../contract/path-key.ts"
import type { Project } from "../../contract/project.ts"
import type { QueryOptions } from "../client/query-client.ts"
import type { ServerSDK } from "../client/server-sdk.ts"
import type { CommandEntry, LspStatus, McpResource, McpStatus, Reference } from "./directory/directory-store.ts"
import { byID } from "./ordered.ts"
import { normalizeAgentList, normalizeProjectInfo, normalizeProviderList, type AgentEntry } from "./records.ts"
import type { PageProviderList } from "./records.ts"
import { retry } from "./retry.ts"

/** With further tries for what fails on the way. `empty` stands for an answer without data. */
export const load = async <Data>(empty: Data, ask: () => Promise<Data | undefined>): Promise<Data> =>
  (await retry(ask)) ?? empty

export const emptyPaths: Paths = { state: "", config: "", worktree: "", directory: "", home: "" }
export const emptyProviders: PageProviderList = { all: new Map(), connected: [], default: {} }

type Sdk = Pick<ServerSDK, "scope" | "protocol" | "client" | "api">

/** Directories are given as the page has them; null stands for the server as a whole. */
export const makeQueryOptionsApi = (sdk: Sdk, sdkFor: (directory: string) => Sdk["client"]) => {
  const at = (directory: string | null): Sdk => (directory === null ? sdk : { ...sdk, client: sdkFor(directory) })
  return {
    globalConfig: () => loadGlobalConfigQuery(sdk),
    projects: () => loadProjectsQuery(sdk),
    providers: (directory: string | null) => loadProvidersQuery(at(directory), directory),
    path: (directory: string | null) => loadPathQuery(at(directory), directory),
    agents: (directory: string) => loadAgentsQuery(at(directory), directory),
    references: (directory: string) => loadReferencesQuery(at(directory), directory),
    mcp: (directory: string) => loadMcpQuery(at(directory), directory),
    mcpResources: (directory: string) => loadMcpResourcesQuery(at(directory), directory),
    lsp: (directory: string) => loadLspQuery(at(directory), directory),
  }
}
export type QueryOptionsApi = ReturnType<typeof makeQueryOptionsApi>

const keyOf = (scope: Sdk["scope"], directory: string | null, kind: string) => [
  scope,
  directory && pathKey(directory),
  kind,
]

const loadGlobalConfigQuery = ({ scope, protocol, client }: Sdk): QueryOptions<Config> => ({
  queryKey: [scope, "config"],
  queryFn: async () => ((await protocol) === "v1" ? load({}, async () => (await client.global.config.get()).data) : {}),
})

const loadProjectsQuery = ({ scope, api }: Sdk): QueryOptions<Project[]> => ({
  queryKey: [scope, "project"],
  async queryFn() {
    const projects = await load([], () => api.project.list())
    const shown = projects.filter(({ id, worktree }) => id && worktree && !worktree.includes("kestrune-test"))
    return shown.map(normalizeProjectInfo).toSorted(byID)
  },
})

const loadProvidersQuery = (
  { scope, protocol, client, api }: Sdk,
  directory: string | null,
): QueryOptions<PageProviderList> => ({
  queryKey: keyOf(scope, directory, "providers"),
  queryFn: () =>
    retry(async () => {
      if ((await protocol) === "v1") return normalizeProviderList((await client.provider.list()).data)
      const at = directory === null ? {} : { location: { directory } }
      const [providers, models, model] = await Promise.all([
        api.provider.list(at),
        api.model.list(at),
        api.model.default(at),
      ])
      return normalizeProviderList(providers.data, models.data, model.data)
    }),
})

const loadPathQuery = ({ scope, protocol, client }: Sdk, directory: string | null): QueryOptions<Paths> => ({
  queryKey: keyOf(scope, directory, "path"),
  async queryFn() {
    const known = { ...emptyPaths, directory: directory ?? "" }
    return (await protocol) === "v1" ? load(known, async () => (await client.path.get()).data) : known
  },
})

const loadAgentsQuery = (
  { scope, protocol, client, api }: Sdk,
  directory: string,
): QueryOptions<ReadonlyArray<AgentEntry>> => ({
  queryKey: keyOf(scope, directory, "agents"),
  async queryFn() {
    const ask = async () =>
      (await protocol) === "v1"
        ? (await client.app.agents()).data
        : (await api.agent.list({ location: { directory } })).data
    return normalizeAgentList(await load([], ask))
  },
})

/** Without them everything else still works, so no failure counts. */
const loadReferencesQuery = (
  { scope, protocol, client, api }: Sdk,
  directory: string,
): QueryOptions<ReadonlyArray<Reference>> => ({
  queryKey: keyOf(scope, directory, "references"),
  queryFn: () =>
    load([], async () => {
      if ((await protocol) === "v1") return [...(await client.v2.reference.list()).data.data]
      return (await api.reference.list({ location: { directory } })).data as Reference[]
    }).catch(() => []),
})

const loadMcpQuery = (
  { scope, protocol, client, api }: Sdk,
  directory: string,
): QueryOptions<Record<string, McpStatus>> => ({
  queryKey: keyOf(scope, directory, "mcp"),
  async queryFn() {
    if ((await protocol) === "v1")
      return load({}, async () => (await client.mcp.status()).data as Record<string, McpStatus>)
    const { data } = await api.mcp.list({ location: { directory } })
    return Object.fromEntries(data.map(({ name, status }) => [name, status as McpStatus]))
  },
})

const loadMcpResourcesQuery = (
  { scope, protocol, client, api }: Sdk,
  directory: string,
): QueryOptions<Record<string, McpResource>> => ({
  queryKey: keyOf(scope, directory, "mcpResources"),
  async queryFn() {
    if ((await protocol) === "v1") {
      type Listed = Record<string, Omit<McpResource, "server"> & { client: string }>
      const listed = await load({}, async () => (await client.experimental.resource.list()).data as Listed)
      return Object.fromEntries(
        Object.entries(listed).map(([key, resource]) => [key, { ...resource, server: resource.client }]),
      )
    }
    const { data } = await api.mcp.resource.catalog({ location: { directory } })
    return Object.fromEntries(data.resources.map((resource) => [`${resource.server}:${resource.uri}`, resource]))
  },
})

const loadLspQuery = ({ scope, client }: Sdk, directory: string): QueryOptions<ReadonlyArray<LspStatus>> => ({
  queryKey: keyOf(scope, directory, "lsp"),
  queryFn: () => load([], async () => (await client.lsp.status()).data),
})

export const loadCommands = async (
  directory: string,
  { protocol, api }: Sdk,
  client: Sdk["client"],
): Promise<ReadonlyArray<CommandEntry>> => {
  if ((await protocol) === "v2")
    return load([], async () => (await api.command.list({ location: { directory } })).data as CommandEntry[])
  const listed = await load([], async () => (await client.command.list()).data)
  return listed.map(({ name, template, description, agent, subtask, model = "" }) => {
    const [, providerID, id] = /^([^/]+)\/(.+)$/s.exec(model) ?? []
    return { name, template, description, agent, subtask, ...(providerID && id && { model: { providerID, id } }) }
  })
}
