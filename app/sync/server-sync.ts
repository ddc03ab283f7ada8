// The page's live copy of one server.
import { makeEventListener } from "@solid-primitives/event-listener"
import { useQueryClient, type Query, type QueryKey } from "@tanstack/solid-query"
import { batch, createSignal, onCleanup, onMount, untrack } from "solid-js"
import { createStore, reconcile, unwrap, type SetStoreFunction } from "solid-js/store"
import type { Client } from "../../contract/client.ts"
import type { Config } from "../../contract/config.ts"
import { getFilename } from "../../contract/file-name.ts"
import { CORVANE_PROVIDER_ID } from "../../contract/pelk.ts"
import { pathKey } from "../../contract/path-key.ts"
import type { Project } from "../../contract/project.ts"
import type { Session } from "../../contract/session.ts"
import type { PageEvent } from "../client/event.ts"
import { createQueryView } from "../client/query-client.ts"
import { createRefCountMap } from "../client/ref-count-map.ts"
import type { ServerSDK } from "../client/server-sdk.ts"
import { useLanguage } from "../i18n/language.tsx"
import { rememberRenamed } from "../storage/renamed-folders.ts"
import { settings } from "./settings.ts"
import { showToast } from "../ui/overlays/toast.tsx"
import { ask, bootstrapDirectory, bootstrapGlobal, reloadFailed } from "./bootstrap.ts"
import { createChildStoreManager, type Child } from "./directory/child-stores.ts"
import { applyDirectoryEvent, applyGlobalEvent, listSession } from "./directory/directory-events.ts"
import type { DirectoryStore, McpStatus, ProjectMeta, SetDirectoryStore } from "./directory/directory-store.ts"
import { createDirSyncContext, type DirectorySync } from "./directory/directory-sync.ts"
import { changeCorvaneCreditAccount } from "./credit-account.ts"
import { formatServerError, isSessionNotFoundError } from "./error-text.ts"
import { createListener } from "./heard.ts"
import { createHomeSessions, type HomeSessions } from "./home-sessions.ts"
import { createInsist } from "./insist.ts"
import { createLiveState, waitingFor, waitingSessions } from "./live-state.ts"
import { afterPaint } from "./paint.ts"
import { emptyPaths, emptyProviders, loadCommands, makeQueryOptionsApi } from "./queries.ts"
import { createRefreshQueue } from "./refresh-queue.ts"
import type { ServerStore } from "./server-store.ts"
import { createServerSession, type SessionCache } from "./conversation/session-cache.ts"
import { createSessionLists } from "./directory/session-list.ts"

export interface ServerSync {
  readonly data: ServerStore
  readonly set: SetStoreFunction<ServerStore>
  readonly ready: boolean
  /**
   * A directory's store, made when it is missing. It stays for as long as the calling owner, and loads what it shows
   * unless `bootstrap` is false; MCP servers only with `mcp`.
   */
  child(directory: string, options?: { bootstrap?: boolean; mcp?: boolean }): [DirectoryStore, SetDirectoryStore]
  disableMcp(directory: string): void
  /** Asks for every list of providers again. */
  refreshProviders(): Promise<void>
  /** Changes the server's own configuration. */
  updateConfig(config: Config): Promise<Config>
  readonly project: {
    loadSessions(directory: string): Promise<void>
    /** Changes what the user has set on this computer. */
    meta(directory: string, patch: ProjectMeta | undefined): void
    icon(directory: string, value: string | undefined): void
    /** The last one whose folder has got another name, as its sessions have shown. */
    renamed(): { readonly from: string; readonly to: string } | undefined
  }
  readonly session: SessionCache
  /** Puts a session that is known into the list of its directory. */
  list(id: string): void
  /** Asks which requests of the directory wait for an answer, and puts them into `session`. */
  loadRequests(kind: "permission" | "question", directory: string): Promise<void>
  /** Asks which sessions of the directory work. A second-generation server tells that unasked. */
  loadStatuses(directory: string): Promise<void>
  /** How often the event stream has connected. */
  connections(): number
  readonly homeSessions: HomeSessions
  readonly mcp: {
    toggle(directory: string, name: string): Promise<void>
    /** Asks for the statuses now, whatever is known or on its way. */
    refresh(directory: string): Promise<Record<string, McpStatus>>
  }
  /** Shared by its users, each of whom holds it until its owner is cleaned up. */
  ensureDirSyncContext(directory: string): DirectorySync
}

/** Lives as long as the calling owner. */
export const createServerSyncContext = (sdk: ServerSDK): ServerSync => {
  const cache = useQueryClient()
  const language = useLanguage()
  const clients = new Map<string, Client<true>>()
  const clientFor = (directory: string) => {
    const key = pathKey(directory)
    if (!clients.has(key)) clients.set(key, sdk.createClient({ directory, throwOnError: true }))
    return clients.get(key)!
  }
  const session = createServerSession(sdk.client, sdk.api.session, sdk.api.message, { tellsHistory: sdk.tellsHistory })
  const queryOptions = makeQueryOptionsApi(sdk, clientFor)

  // ---- the server as a whole ----

  const config = createQueryView(cache, queryOptions.globalConfig())
  const providers = createQueryView(cache, queryOptions.providers(null))
  const paths = createQueryView(cache, queryOptions.path(null))
  /** When the last full load ended. */
  const [bootedAt, setBootedAt] = createSignal(0)
  const [updates, setUpdates] = createSignal(0)
  const [data, set] = createStore<ServerStore>({
    get ready() {
      return bootedAt() > 0
    },
    project: [],
    get path() {
      return paths.data ?? emptyPaths
    },
    get provider() {
      return providers.data ?? emptyProviders
    },
    get config() {
      return config.data ?? {}
    },
    get reload() {
      return updates() ? "pending" : undefined
    },
  })

  const setProjects = (projects: Project[]) => {
    projects.forEach(followFolder) // their events may have been missed
    set("project", reconcile(structuredClone(projects), { key: "id" }))
  }
  const loadProjects = () => ask(cache, queryOptions.projects()).then(setProjects)
  let booting: Promise<void> | undefined
  let isOutdated = false
  /** The server was there during the whole last load. */
  let wasThere = true
  /** Loads everything again, also what a load that is under way may have missed. */
  const bootstrap = () => {
    isOutdated = true
    booting ??= (async () => {
      while (isOutdated) {
        isOutdated = false
        wasThere = await bootstrapGlobal({ cache, queryOptions, setProjects })
      }
      booting = undefined
      setBootedAt(performance.now())
    })()
  }

  const isProviders = ({ queryKey: [scope, , kind] }: Query) => scope === sdk.scope && kind === "providers"
  const refreshProviders = async () => {
    // a first answer that is on its way may be older than the change
    const first = cache.getQueryCache().findAll({ predicate: isProviders, fetchStatus: "fetching" })
    await Promise.allSettled(first.map(async ({ state, promise }) => state.data ?? promise))
    await cache.invalidateQueries({ predicate: isProviders })
  }
  const updateConfig = async (config: Config) => {
    setUpdates((count) => count + 1)
    try {
      const { data } = await sdk.client.global.config.update({ config })
      cache.setQueryData(queryOptions.globalConfig().queryKey, data)
      bootstrap()
      void refreshProviders()
      return data
    } finally {
      setUpdates((count) => count - 1)
      queue.resume()
    }
  }

  // ---- directories ----

  const listener = createListener()
  const homeSessions = createHomeSessions({ sdk, cache, session, listener })
  const insist = createInsist()
  const loadDirectory = (directory: string) => {
    if (!directory) return
    const child = children.ensure(directory)
    bootstrapDirectory({
      directory,
      child,
      server: data,
      sdk,
      cache,
      queryOptions,
      live,
      language,
      loadSessions: () => lists.load(directory),
      loadProjects,
      messages: session.settled,
      isKept: () => children.get(directory) === child,
    })
  }
  const queue = createRefreshQueue({ paused: () => untrack(updates) > 0, refresh: loadDirectory })
  const children = createChildStoreManager({
    sessionOf: session.get,
    scope: sdk.scope,
    cache,
    queryOptions,
    providers: () => data.provider,
    onBootstrap: loadDirectory,
    onMcp: (directory, setStore) =>
      void loadCommands(directory, sdk).then(
        (command) => setStore({ command, command_ready: true }),
        (error: unknown) => reloadFailed(language, directory, error),
      ),
    onDispose(directory) {
      queue.clear(directory)
      lists.forget(directory)
      clients.delete(pathKey(directory))
    },
  })
  const lists = createSessionLists({
    sdk,
    session,
    listener,
    insist,
    children,
    onFailure(directory, error) {
      console.error("Failed to load sessions", error)
      const title = language.t("toast.session.listFailed.title", { project: getFilename(directory) || directory })
      showToast({ variant: "error", title, description: formatServerError(error, language.t) })
    },
  })
  const live = createLiveState({
    sdk,
    session,
    listener,
    insist,
    onWaiting() {
      for (const child of children.all())
        for (const { id } of waitingSessions(session, child.directory)) listSession(child, id)
    },
  })

  const invalidate = ({ queryKey }: { queryKey: QueryKey }) => void cache.invalidateQueries({ queryKey })
  const applyTo = (child: Child, event: PageEvent, before: Session | undefined) =>
    applyDirectoryEvent({
      event,
      child,
      before,
      push: () => child.isActive() && queue.push(child.directory),
      retainedLimit: lists.retainedLimit(child.directory),
      waiting: () => waitingFor(session),
      loadLsp: () => invalidate(queryOptions.lsp(child.directory)),
      loadReferences: () => invalidate(queryOptions.references(child.directory)),
    })
  const list: ServerSync["list"] = (id) => {
    const info = session.peek(id)
    const child = info && children.get(info.directory)
    if (child) listSession(child, id)
  }

  const [renamed, setRenamed] = createSignal<{ readonly from: string; readonly to: string }>()
  /** The sessions of a folder that was found at another place have gone along; those of one that is gone have not. */
  const followFolder = ({ id, worktree: to }: Project) => {
    const from = unwrap(data).project.find((project) => project.id === id)?.worktree
    if (from === undefined || pathKey(from) === pathKey(to)) return
    rememberRenamed(sdk.scope, from, to)
    const follow = async ({ id, directory }: Session) => {
      const info = await session.resolve(id, { force: true })
      list(id)
      if (info.directory === to + directory.slice(from.length))
        setRenamed((last) => (last?.from === from && last.to === to ? last : { from, to }))
    }
    for (const info of Object.values(unwrap(session.data).info))
      if (info?.projectID === id && info.directory.startsWith(from)) follow(info).catch(() => {})
  }

  const toggleMcp = async (directory: string, name: string) => {
    const status = children.ensure(directory).store.mcp[name]?.status
    if (!status) return
    const { mcp } = clientFor(directory)
    const action = status === "connected" || status === "pending" ? "disconnect" : "connect"
    try {
      if (status === "needs_auth") {
        const { data } = await mcp.auth.authenticate({ name })
        const reason = "error" in data ? `: ${data.error}` : ""
        if (data.status !== "connected") throw new Error(language.t("mcp.auth.incomplete") + reason)
      } else await sdk.api.mcp[action]({ server: name, location: { directory } })
    } finally {
      await cache.invalidateQueries({ queryKey: queryOptions.mcp(directory).queryKey })
      await cache.invalidateQueries({ queryKey: queryOptions.mcpResources(directory).queryKey })
    }
  }

  const refreshMcp = async (directory: string) => {
    const { queryKey, queryFn } = queryOptions.mcp(directory)
    const statuses = await queryFn()
    cache.setQueryData(queryKey, statuses)
    return statuses
  }

  /** By folder and name: the servers whose sign-in the user has been told of. */
  const told = new Set<string>()
  /** Its tools are missing until then, and nobody else says so. */
  const tellSignIn = async (directory: string, server: string) => {
    const statuses = await refreshMcp(directory).catch(() => ({}) as Record<string, McpStatus>)
    const key = JSON.stringify([pathKey(directory), server])
    const isMissing = statuses[server]?.status === "needs_auth"
    if (isMissing === told.has(key)) return
    if (!isMissing) return void told.delete(key)
    told.add(key)
    const signIn = () =>
      void toggleMcp(directory, server).catch((error: unknown) =>
        showToast({
          variant: "error",
          title: language.t("corvane.integrations.connectFailed"),
          description: formatServerError(error, language.t),
        }),
      )
    showToast({
      title: language.t("toast.mcp.signIn.title", { server }),
      description: language.t("toast.mcp.signIn.description"),
      persistent: true,
      actions: [{ label: language.t("corvane.integrations.signIn"), onClick: signIn }],
    })
  }

  // ---- what happens on the server ----

  const [connections, setConnections] = createSignal(0)
  let later: ReturnType<typeof setTimeout> | undefined
  const reloadAll = () => {
    clearTimeout(later)
    const wait = untrack(bootedAt) + settings.BOOT_GRACE_MS - performance.now()
    if (wasThere && wait > 0) return void (later = setTimeout(reloadAll, wait))
    bootstrap()
    for (const { directory, isActive } of children.all()) if (isActive()) queue.push(directory)
  }

  /** A text that was still growing when its turn ended unheard, or died with the server. */
  const dropUnfinished = (id: string): boolean => {
    if (session.data.session_working(id)) return false
    const growing = (unwrap(session.data).message[id] ?? []).flatMap(({ id: messageID }) =>
      (unwrap(session.data).part[messageID] ?? []).flatMap((part, index) =>
        (part.type === "text" || part.type === "reasoning") && part.time && !part.time.end && part.text
          ? [() => session.set("part", messageID, index, { text: "" })]
          : [],
      ),
    )
    batch(() => growing.forEach((drop) => drop()))
    return growing.length > 0
  }
  /** Conversations that nobody needs now are loaded when somebody does. */
  const reloadConversations = (statuses: Promise<void>) => {
    const reload = (id: string) =>
      insist(`conversation ${id}`, async () => {
        if (!session.pinned().includes(id) && !unwrap(session.data).message[id]) return
        try {
          await session.sync(id, { force: true })
          await statuses
          // the page keeps the longer text while it grows; now only the server's counts
          if (dropUnfinished(id)) await session.sync(id, { force: true })
        } catch (error) {
          if (!isSessionNotFoundError(error, id)) throw error
          hear("global", { type: "session.deleted", properties: { sessionID: id } })
        }
      })
    for (const id of new Set([...session.pinned(), ...Object.keys(unwrap(session.data).message)])) {
      session.evict(id)
      reload(id).catch(() => {})
    }
  }
  /** Whatever happened before was not heard. */
  const onConnected = () => {
    const isStarting = booting !== undefined || performance.now() - untrack(bootedAt) < settings.BOOT_GRACE_MS
    const isFirst = !connections() && isStarting && wasThere
    setConnections((count) => count + 1)
    if (!isFirst) {
      lists.forgetAll()
      reloadAll()
    } else {
      // a folder that was opened for the first time meanwhile has become a project
      Promise.resolve(booting)
        .then(loadProjects)
        .catch(() => {})
    }
    const active = children.all().filter(({ isActive }) => isActive())
    reloadConversations(live.recheck(active.map(({ directory }) => directory)))
  }

  const hear = (name: string, event: PageEvent) => {
    const { type, properties, current } = event
    const before = session.peek(properties.info?.id ?? properties.sessionID)
    listener.hear(event)
    if (current) session.applyV2(current)
    session.apply(event)
    homeSessions.refresh(type)
    if (providerEvents.has(type)) void refreshProviders()
    if (type === "integration.connection.updated" && properties.integrationID === CORVANE_PROVIDER_ID)
      changeCorvaneCreditAccount(sdk.scope)()
    if (type === "permission.asked" || type === "question.asked") live.showWaiting(properties.sessionID)

    if (name === "global") {
      if (type === "project.updated") followFolder(properties)
      const refresh = type === "server.connected" ? onConnected : reloadAll
      applyGlobalEvent({ event, project: data.project, setGlobalProject: (change) => set("project", change), refresh })
      if (wholeServerEvents.has(type)) bootstrap()
      return
    }
    const isMoved = current?.type === "session.moved" || current?.type === "session.next.moved"
    const isForked = current?.type === "session.forked"
    const id: string = current?.data.sessionID
    if (isMoved) list(id)
    if (isForked)
      session.resolve(id, { force: true }).then(
        () => list(id),
        () => {},
      )
    const child = children.get(name)
    if (!child) return
    children.mark(name)
    if (isMoved || isForked || directoryEvents.has(type)) queue.push(name)
    // the agent, too, may have written a command or a rule
    if (type === "session.idle" && !session.get(properties.sessionID)?.parentID) lookForChanges(name)
    if (type === "mcp.status.changed") void tellSignIn(name, properties.server)
    if (type === "tui.toast.show") {
      const { title, message: description, variant, duration } = properties
      showToast({ title, description, variant, duration })
    }
    if (type === "mcp.resources.changed") invalidate(queryOptions.mcpResources(name))
    applyTo(child, event, before)
  }

  /** When it is asked for the configuration, the server tells of a change. */
  const lookForChanges = (directory: string) =>
    void sdk.api.config.get({ location: { directory } }).catch(console.error)
  /** The user comes back, perhaps from changing the configuration. */
  const lookAgain = () => {
    invalidate(queryOptions.globalConfig())
    for (const { directory, store, isActive } of children.all()) {
      if (!isActive()) continue
      if (store.path.missing) invalidate(queryOptions.path(directory))
      if (unwrap(store).status === "partial") queue.push(directory)
      else lookForChanges(directory)
    }
  }
  makeEventListener(window, "focus", lookAgain)

  bootstrap()
  onCleanup(sdk.event.listen(({ name, details }) => untrack(() => hear(name, details))))
  let isDisposed = false
  // the first frame needs no events
  onMount(() => void afterPaint().then(() => (isDisposed ? undefined : sdk.event.start())))
  onCleanup(() => {
    isDisposed = true
    clearTimeout(later)
    queue.dispose()
    children.disposeAll()
  })

  const sync: ServerSync = {
    data,
    set,
    get ready() {
      return data.ready
    },
    child: children.child,
    disableMcp: children.disableMcp,
    refreshProviders,
    updateConfig,
    project: {
      loadSessions: lists.load,
      meta: children.projectMeta,
      icon: children.projectIcon,
      renamed,
    },
    session,
    list,
    loadRequests: live.loadRequests,
    loadStatuses: live.loadStatuses,
    connections,
    homeSessions,
    mcp: { toggle: toggleMcp, refresh: refreshMcp },
    ensureDirSyncContext: createRefCountMap(
      (directory: string) => createDirSyncContext(directory, sync),
      children.disableMcp,
      pathKey,
    ),
  }
  return sync
}

const providerEvents = new Set(["integration.connection.updated", "quorba.refreshed"])
/** After these the server's own data is loaded again, and after those a directory's. */
const wholeServerEvents = new Set(["config.updated", "catalog.updated", "agent.updated", "project.directories.updated"])
const directoryEvents = new Set(["command.updated", "config.updated", "agent.updated"])
