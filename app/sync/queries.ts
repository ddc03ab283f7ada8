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

const statusOf = (error: unknown) => ((error as Error).cause as { status?: number } | undefined)?.status

/** An older server doesn't have every operation, and ours gets some later: then there is nothing to show. */
export const load = async <Data>(empty: Data, ask: () => Promise<Data | undefined>): Promise<Data> => {
  try {
    return (await retry(ask)) ?? empty
  } catch (error) {
    if (statusOf(error) !== 501) throw error
    console.info("The server doesn't have this yet:", (error as Error).message)
    return empty
  }
}

export const emptyPaths: Paths = { state: "", config: "", worktree: "", directory: "", home: "" }
export const emptyProviders: PageProviderList = { all: new Map(), connected: [], default: {} }

type Sdk = Pick<ServerSDK, "scope" | "protocol" | "client" | "api">

/** Directories are given as the page has them; null stands for the server as a whole. */
export const makeQueryOptionsApi = (
  { scope, protocol, client, api }: Sdk,
  sdkFor: (directory: string) => Sdk["client"],
) => {
  const isFirst = async () => (await protocol) === "v1"
  const query = <Data>(directory: string | null, kind: string, queryFn: () => Promise<Data>): QueryOptions<Data> => ({
    queryKey: [scope, directory && pathKey(directory), kind],
    queryFn,
  })
  const clientFor = (directory: string | null) => (directory === null ? client : sdkFor(directory))

  return {
    globalConfig: (): QueryOptions<Config> => ({
      queryKey: [scope, "config"],
      queryFn: async () => ((await isFirst()) ? load({}, async () => (await client.global.config.get()).data) : {}),
    }),
    projects: (): QueryOptions<Project[]> => ({
      queryKey: [scope, "project"],
      queryFn: async () => {
        const projects = await load([], () => api.project.list())
        const shown = projects.filter(({ id, worktree }) => id && worktree && !worktree.includes("kestrune-test"))
        return shown.map(normalizeProjectInfo).toSorted(byID)
      },
    }),
    providers: (directory: string | null) =>
      query(directory, "providers", async (): Promise<PageProviderList> => {
        if (await isFirst())
          return load(emptyProviders, async () =>
            normalizeProviderList((await clientFor(directory).provider.list()).data),
          )
        const at = directory === null ? {} : { location: { directory } }
        return load(emptyProviders, async () => {
          const [providers, models, model] = await Promise.all([
            api.provider.list(at),
            api.model.list(at),
            api.model.default(at),
          ])
          return normalizeProviderList(providers.data, models.data, model.data)
        })
      }),
    path: (directory: string | null) =>
      query(directory, "path", async (): Promise<Paths> => {
        const known = { ...emptyPaths, directory: directory ?? "" }
        return (await isFirst()) ? load(known, async () => (await clientFor(directory).path.get()).data) : known
      }),
    agents: (directory: string) =>
      query(directory, "agents", async (): Promise<ReadonlyArray<AgentEntry>> => {
        const first = await isFirst()
        const ask = async () => {
          if (first) return (await sdkFor(directory).app.agents()).data
          return (await api.agent.list({ location: { directory } })).data
        }
        return normalizeAgentList(await load([], ask))
      }),
    /** Without them everything else still works, so no failure counts. */
    references: (directory: string) =>
      query(directory, "references", async (): Promise<ReadonlyArray<Reference>> => {
        const first = await isFirst()
        const ask = async () => {
          if (!first) return (await api.reference.list({ location: { directory } })).data as Reference[]
          return [...(await sdkFor(directory).v2.reference.list()).data.data]
        }
        return load([], ask).catch(() => [])
      }),
    mcp: (directory: string) =>
      query(directory, "mcp", async (): Promise<Record<string, McpStatus>> => {
        if (await isFirst())
          return load({}, async () => (await sdkFor(directory).mcp.status()).data as Record<string, McpStatus>)
        const { data } = await api.mcp.list({ location: { directory } })
        return Object.fromEntries(data.map(({ name, status }) => [name, status as McpStatus]))
      }),
    mcpResources: (directory: string) =>
      query(directory, "mcpResources", async (): Promise<Record<string, McpResource>> => {
        if (await isFirst()) {
          type Listed = Record<string, Omit<McpResource, "server"> & { client: string }>
          const listed = await load(
            {},
            async () => (await sdkFor(directory).experimental.resource.list()).data as Listed,
          )
          return Object.fromEntries(
            Object.entries(listed).map(([key, resource]) => [key, { ...resource, server: resource.client }]),
          )
        }
        const { data } = await api.mcp.resource.catalog({ location: { directory } })
        return Object.fromEntries(data.resources.map((resource) => [`${resource.server}:${resource.uri}`, resource]))
      }),
    lsp: (directory: string) =>
      query(directory, "lsp", () =>
        load<ReadonlyArray<LspStatus>>([], async () => (await sdkFor(directory).lsp.status()).data),
      ),
  }
}
export type QueryOptionsApi = ReturnType<typeof makeQueryOptionsApi>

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
