// Which generation a server is of, and one API over both.
import type { Session } from "../../contract/session.ts"
import type { PageApi } from "./api.ts"
import { createApiForServer, type Api, type Plain } from "./clients.ts"
import { credentialHeaders, type ServerConnection } from "./connection.ts"
import type { SessionV2 } from "./records.ts"
import { settings } from "./settings.ts"
import { messageIDOf, tellsOfMessage, untilStored } from "./until-stored.ts"
import { createV1Api, isFound, referenceOf, type CompatibleInput, type Protocol } from "./v1-api.ts"

/** A second-generation session as all of the page knows it. */
export const sessionRecord = (info: Plain<SessionV2>): Session => {
  const { id, projectID, location, subpath, parentID, cost, tokens, agent, model, time, revert } = info
  const start = `${parentID ? "Child" : "New"} session`
  return {
    id,
    slug: id,
    projectID,
    workspaceID: location.workspaceID,
    directory: location.directory,
    path: subpath,
    parentID,
    cost,
    tokens,
    agent,
    model,
    version: "",
    time,
    title: info.title ?? `${start} - ${new Date(time.created).toISOString()}`,
    revert,
  } as Session
}

/** The API that the page calls. Calls made before the protocol is known wait for it. */
export const createCompatibleApi = (input: CompatibleInput): PageApi => {
  const { listen } = input
  const apiV2 = createApiForServer(input)
  const v1 = createV1Api(input, apiV2)
  const shell: Api["session"]["shell"] = (value) => {
    const { sessionID, id } = value
    const isStored = async () => id && apiV2.session.message({ sessionID, messageID: messageIDOf(id) })
    return untilStored({
      listen,
      tells: tellsOfMessage(id),
      isStored,
      request: (options) => apiV2.session.shell(value, options),
    })
  }
  /** Servers of the second generation keep agent and model with the session: its messages name none. */
  const choose = async ({ sessionID, agent, model, variant }: Omit<Parameters<typeof prompt>[0], "text">) => {
    if (agent) await apiV2.session.switchAgent({ sessionID, agent })
    if (model) await apiV2.session.switchModel({ sessionID, model: { variant, ...referenceOf(model) } })
  }
  const prompt: Api["session"]["prompt"] = async (value, options) => {
    await choose(value)
    return apiV2.session.prompt(value, options)
  }
  const v2: PageApi = {
    ...v1,
    ...apiV2,
    session: {
      ...v1.session,
      ...apiV2.session,
      prompt,
      async compact(value, options) {
        await choose(value)
        return apiV2.session.compact(value, options)
      },
      shell,
      list: async (...call) => ({ data: (await apiV2.session.list(...call)).data.map(sessionRecord) }),
      create: async (...call) => sessionRecord(await apiV2.session.create(...call)),
      get: async (...call) => sessionRecord(await apiV2.session.get(...call)),
      fork: async (...call) => sessionRecord(await apiV2.session.fork(...call)),
      isStored: (input, options) => isFound(apiV2.session.message(input, options)),
      async roots({ directory, limit }) {
        const { data } = await apiV2.session.list({ directory, parentID: null, limit, order: "desc" })
        return data.map(sessionRecord)
      },
      async index({ cursor }, options) {
        const limit = settings.SESSION_INDEX_PAGE
        const { data, cursor: older } = await apiV2.session.list({ limit, order: "desc", cursor }, options)
        return { data: data.map(sessionRecord), cursor: data.length < limit ? undefined : older.next }
      },
      statuses: async () => undefined,
      working: async () => ({ ids: Object.keys(await apiV2.session.active()), isWhole: true }),
      archive: async () => false,
      async redo(input) {
        await apiV2.session.revert.clear(input)
        return [] // it doesn't tell which files stay
      },
    },
    provider: {
      ...v1.provider,
      ...apiV2.provider,
      signOut: ({ providerID }) => v1.provider.signOut({ providerID, reload: true }),
    },
    mcp: { ...v1.mcp, ...apiV2.mcp },
    file: { ...v1.file, ...apiV2.file },
    vcs: { ...apiV2.vcs, get: async () => undefined },
    project: { ...v1.project, ...apiV2.project, update: async () => undefined },
    pty: { ...apiV2.pty, shells: async () => [] },
    config: { ...v1.config, get: async () => undefined },
    path: { get: async () => undefined },
  }
  return lazyApi(
    input.protocol.then((protocol) => (protocol === "v1" ? v1 : v2)),
    v2,
  )
}

/** Never rejects. Nothing for a server that answers neither question. */
export const detectServerProtocol = async (
  connection: ServerConnection,
  send: typeof fetch,
): Promise<Protocol | undefined> => {
  if ((await probe(connection, send, "/global/health"))?.healthy === true) return "v1"
  const health = await probe(connection, send, "/api/health")
  return health && (typeof health.pid !== "number" && health.healthy === true ? "v1" : "v2")
}

/** The JSON record that the server answers at the path, or nothing. */
export const probe = async (
  { http }: ServerConnection,
  send: typeof fetch,
  path: string,
): Promise<Record<string, unknown> | undefined> => {
  try {
    const signal = AbortSignal.timeout(settings.PROBE_TIMEOUT_MS)
    const response = await send(new URL(path, http.url), { headers: credentialHeaders(http), signal })
    if (!response.ok || !response.headers.get("content-type")?.includes("application/json")) return undefined
    const answer: unknown = await response.json()
    return typeof answer === "object" && answer ? (answer as Record<string, unknown>) : undefined
  } catch {
    return undefined
  }
}

/** An API like `shape` whose calls wait for the implementation. */
export const lazyApi = <T extends object>(implementation: Promise<T>, shape: T): T => {
  const groups = new Map<PropertyKey, object>()
  return new Proxy(shape, {
    get(_, name) {
      const member = Reflect.get(shape, name)
      if (typeof member === "function")
        return async (...args: unknown[]) => {
          const target = await implementation
          const operation = Reflect.get(target, name)
          if (typeof operation !== "function") throw new Error(`API method unavailable: ${String(name)}`)
          return Reflect.apply(operation, target, args)
        }
      if (typeof member !== "object" || member === null) return member
      if (!groups.has(name)) {
        const group = implementation.then((target) => {
          const found = Reflect.get(target, name)
          if (typeof found === "object" && found) return found as object
          throw new Error(`API namespace unavailable: ${String(name)}`)
        })
        group.catch(() => {}) // each call tells
        groups.set(name, lazyApi(group, member as object))
      }
      return groups.get(name)
    },
  })
}
