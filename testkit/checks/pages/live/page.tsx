// A page that shows in plain text what it knows of its servers. The check in ../../checks/live.ts drives it by `probe`,
// and says in `start` what it begins with.
import { QueryClientProvider } from "@tanstack/solid-query"
import { createEffect, createSignal, For, onCleanup, Show } from "solid-js"
import { render } from "solid-js/web"
import { ServerConnection, serverName, type ServerKey } from "../../../../app/client/connection.ts"
import { createQueryClient } from "../../../../app/client/query-client.ts"
import { ServerProvider, useServer, type Servers } from "../../../../app/client/server.ts"
import { LanguageProvider } from "../../../../app/i18n/language.tsx"
import { createPlatform, pageBridge, PlatformProvider } from "../../../../app/platform/platform.ts"
import {
  SDKProvider,
  ServerSDKProvider,
  ServerSyncProvider,
  useServerSync,
  useSync,
} from "../../../../app/sync/contexts.ts"
import { GlobalProvider, useGlobal, type Global } from "../../../../app/sync/global.ts"
import { ToastRegion } from "../../../../app/ui/overlays/toast.tsx"

interface Folder {
  server: ServerKey
  directory: string
  /** The conversation on the screen. */
  sessionID?: string
}
const { start } = globalThis as unknown as { start: { server: ServerConnection; folders: Folder[] } }

const platform = createPlatform({ id: await pageBridge()?.getWindowID?.() })
const [folders, setFolders] = createSignal(start.folders)
const cache = createQueryClient()
const probe = {
  setFolders,
  /** Directories whose stores the page has. */
  directories: () =>
    cache
      .getQueryCache()
      .findAll({ predicate: ({ queryKey, observers }) => queryKey[2] === "path" && observers.length > 0 })
      .flatMap(({ queryKey }) => queryKey[1] ?? []),
} as { setFolders: typeof setFolders; directories: () => unknown[]; servers: Servers; global: Global }
Object.assign(globalThis, { probe })

const Conversation = (props: { sessionID: string }) => {
  const [server, sync] = [useServerSync(), useSync()]
  createEffect(() => {
    const { session } = server()
    const id = props.sessionID
    session.pin(id)
    onCleanup(() => session.unpin(id))
    sync()
      .session.sync(id)
      .catch(() => {})
  })
  const textOf = (messageID: string) =>
    (sync().data.part[messageID] ?? [])
      .map((part) => (part.type === "text" ? (sync().data.part_text_accum_delta[part.id] ?? part.text) : part.type))
      .join(" ")
  return (
    <For each={sync().data.message[props.sessionID]}>
      {(message) => (
        <p>
          {message.role}: {textOf(message.id)}
        </p>
      )}
    </For>
  )
}

const FolderView = (props: { folder: Folder }) => {
  const sync = useSync()
  const data = () => sync().data
  const waits = (id: string) => [...(data().permission[id] ?? []), ...(data().question[id] ?? [])].length
  return (
    <section data-directory={props.folder.directory} data-status={sync().status}>
      <h2>{props.folder.directory}</h2>
      <p>
        {data().session.length} sessions, {data().agent.length} agents, model {data().config.model}, user{" "}
        {String(data().config.username)}
      </p>
      <For each={data().session}>
        {(session) => (
          <li data-session={session.id} data-parent={session.parentID}>
            {session.title}
            {data().session_working(session.id) ? " works" : ""}
            {waits(session.id) ? " waits" : ""}
          </li>
        )}
      </For>
      <Show when={props.folder.sessionID}>{(id) => <Conversation sessionID={id()} />}</Show>
    </section>
  )
}

const ServerView = (props: { connection: ServerConnection }) => {
  const global = useGlobal()
  const key = () => ServerConnection.key(props.connection)
  const data = () => global.ensureServerCtx(props.connection).sync.data
  return (
    <article data-server={key()} data-ready={data().ready}>
      <h1>
        {serverName(props.connection)} {global.servers.health[key()]?.healthy ? "runs" : "is off"}
      </h1>
      <p>Connected: {[...data().provider.connected].sort().join(", ")}</p>
      <p>User: {String(data().config.username)}</p>
      <For each={data().project}>{(project) => <p>{project.worktree}</p>}</For>
    </article>
  )
}

const Page = () => {
  const [servers, global] = [useServer(), useGlobal()]
  Object.assign(probe, { servers, global })
  const connection = (key: ServerKey) => servers.list.find((server) => ServerConnection.key(server) === key)
  return (
    <main>
      <For each={servers.list.map(ServerConnection.key)}>
        {(key) => <Show when={connection(key)}>{(connection) => <ServerView connection={connection()} />}</Show>}
      </For>
      <For each={folders()}>
        {(folder) => (
          <Show when={connection(folder.server)}>
            <ServerSDKProvider server={() => connection(folder.server)}>
              <ServerSyncProvider server={() => connection(folder.server)}>
                <SDKProvider directory={folder.directory}>
                  <FolderView folder={folder} />
                </SDKProvider>
              </ServerSyncProvider>
            </ServerSDKProvider>
          </Show>
        )}
      </For>
    </main>
  )
}

render(
  () => (
    <PlatformProvider value={platform}>
      <LanguageProvider locale="en">
        <QueryClientProvider client={cache}>
          <ServerProvider servers={[start.server]} defaultServer="sidecar">
            <GlobalProvider>
              <Page />
            </GlobalProvider>
          </ServerProvider>
        </QueryClientProvider>
        <ToastRegion />
      </LanguageProvider>
    </PlatformProvider>
  ),
  document.body,
)
