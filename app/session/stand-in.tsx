// Plain pieces in place of those that aren't built yet. The state under them is the real one.
import { useNavigate, useParams } from "@solidjs/router"
import {
  createComputed,
  createEffect,
  createMemo,
  createSignal,
  ErrorBoundary,
  For,
  Match,
  on,
  Show,
  Switch,
  untrack,
  type ParentProps,
} from "solid-js"
import type { Message, Part } from "../../contract/message.ts"
import { serverName, type ServerKey } from "../client/connection.ts"
import { useServer } from "../client/server.ts"
import { Markdown } from "../markdown/markdown.tsx"
import { useLanguage } from "../i18n/language.tsx"
import { useData } from "../state/data.ts"
import { ModelsProvider } from "../state/models.ts"
import { PromptProvider } from "../state/prompt.ts"
import { useTabs } from "../state/tabs.ts"
import { SDKProvider, useServerSync, useSync } from "../sync/contexts.ts"
import { formatServerError, isSessionNotFoundError, sessionTitle } from "../sync/error-text.ts"
import { ButtonV2, IconButton } from "../ui/controls/button.tsx"
import { useI18n } from "../ui/i18n.tsx"
import { DirectoryDataProvider } from "../shell/directory.tsx"
import { ErrorPage } from "../shell/error-page.tsx"
import { Bench, showFailure } from "../composer/stand-in.tsx"
import "./stand-in.css"

export const HomeButton = () => {
  const [navigate, { t }] = [useNavigate(), useLanguage()]
  return <IconButton icon="arrow-left" variant="ghost" aria-label={t("home.title")} onClick={() => navigate("/")} />
}

// Stand-in until F1
export const SessionRouteErrorBoundary = (
  props: ParentProps<{ sessionID: string | undefined; serverKey?: ServerKey }>,
) => (
  <ErrorBoundary
    fallback={(error, reset) => (
      <Show
        when={props.sessionID !== undefined && isSessionNotFoundError(error, props.sessionID) && props.sessionID}
        fallback={<ErrorPage error={error} />}
      >
        {(id) => <SessionMissing sessionID={id()} serverKey={props.serverKey} reset={reset} />}
      </Show>
    )}
  >
    {props.children}
  </ErrorBoundary>
)

const SessionMissing = (props: { sessionID: string; serverKey: ServerKey | undefined; reset: () => void }) => {
  const [servers, tabs, navigate, { t }] = [useServer(), useTabs(), useNavigate(), useLanguage()]
  const server = () => props.serverKey ?? servers.key
  const close = () => {
    const fields = { server: server(), sessionId: props.sessionID }
    tabs.removeSessionTab(fields)
    navigate("/")
    props.reset()
  }
  return (
    <section data-component="sheet" data-page="missing">
      <p>{t("session.error.notFound", { server: serverName(servers.current) })}</p>
      <ButtonV2 onClick={close}>{t("common.closeTab")}</ButtonV2>
    </section>
  )
}

// Stand-in until F1
export const TargetSessionRouteContent = (props: { server: ServerKey }) => {
  const params = useParams<{ id: string }>()
  return (
    <Show when={params.id} keyed>
      {(id) => (
        <SessionRouteErrorBoundary sessionID={id} serverKey={props.server}>
          <FoundSession server={props.server} sessionID={id} />
        </SessionRouteErrorBoundary>
      )}
    </Show>
  )
}

const FoundSession = (props: { server: ServerKey; sessionID: string }) => {
  const [sync, tabs, { t }] = [useServerSync(), useTabs(), useLanguage()]
  const [problem, setProblem] = createSignal<unknown>()
  const lineage = createMemo(() => sync().session.lineage.peek(props.sessionID))
  createComputed(
    on([sync, () => props.sessionID], ([sync, id]) => {
      // first of all: the folder has many more questions to the server
      sync.session.sync(id).catch((error: unknown) => {
        if (!isSessionNotFoundError(error, id)) showFailure(t, "common.requestFailed", error)
      })
    }),
  )
  const isKnown = createMemo(() => lineage() !== undefined)
  createComputed(
    on([sync, () => props.sessionID, isKnown], ([sync, id, isKnown]) => {
      setProblem(undefined)
      // also when somebody has deleted it meanwhile
      if (!isKnown) sync.session.lineage.resolve(id).catch((error: unknown) => setProblem(() => error))
    }),
  )
  createEffect(() => {
    const root = lineage()?.root
    if (root && tabs.ready())
      untrack(() => tabs.remember(tabs.addSessionTab({ server: props.server, sessionId: root.id })))
  })
  const directory = () => {
    if (problem() !== undefined && !lineage()) throw problem()
    return lineage()?.session.directory
  }
  return (
    <Show when={directory()} keyed>
      {(directory) => (
        <ModelsProvider directory={() => directory}>
          <SDKProvider directory={directory}>
            <DirectoryDataProvider directory={directory} server={() => props.server}>
              <PromptProvider>
                <SessionPage />
              </PromptProvider>
            </DirectoryDataProvider>
          </SDKProvider>
        </ModelsProvider>
      )}
    </Show>
  )
}

// Stand-in until F1
export const SessionPage = () => {
  const [data, sync, ui, { t }] = [useData(), useSync(), useI18n(), useLanguage()]
  const id = () => data.sessionID ?? ""
  const messages = () => sync().data.message[id()] ?? []
  const retry = () => {
    const status = sync().data.session_status[id()]
    return status?.type === "retry"
      ? ui.t("ui.sessionTurn.retry.attemptLine", { line: status.message, attempt: status.attempt })
      : undefined
  }
  const history = () => sync().session.history
  let view!: HTMLDivElement
  // the newest text stays in sight, unless the reader has gone back
  let isAtEnd = true
  const toEnd = () => void (isAtEnd && (view.scrollTop = view.scrollHeight))
  const observer = new ResizeObserver(toEnd)
  return (
    <section data-component="sheet" data-page="session">
      <header>
        <HomeButton />
        <h1 translate="no">{sessionTitle(sync().session.get(id())?.title)}</h1>
      </header>
      <div
        data-slot="talk"
        ref={view}
        onScroll={() => (isAtEnd = view.scrollHeight - view.scrollTop - view.clientHeight < 40)}
      >
        <div data-slot="column" translate="no" ref={(column) => observer.observe(column)}>
          <Show when={history().more(id())}>
            <ButtonV2
              variant="ghost"
              disabled={history().loading(id())}
              onClick={() =>
                void history()
                  .loadMore(id())
                  .catch((error: unknown) => showFailure(t, "common.requestFailed", error))
              }
            >
              {t("session.plain.older")}
            </ButtonV2>
          </Show>
          <For each={messages()}>{(message) => <MessageText message={message} />}</For>
          <Problem text={retry()} />
        </div>
      </div>
      <Bench sessionID={id()} />
    </section>
  )
}

const MessageText = (props: { message: Message }) => {
  const [sync, { t }] = [useSync(), useLanguage()]
  const parts = () => sync().data.part[props.message.id] ?? []
  /** Also an answer that ended with its server. */
  const failure = () => {
    const { message } = props
    if (message.role === "user") return undefined
    if (message.error && message.error.name !== "MessageAbortedError")
      return formatServerError(message.error, t, message.error.data.message)
    const isOver = message.time.completed !== undefined || sync().data.session_working(message.sessionID)
    return message.error || !isOver ? t("session.plain.stopped") : undefined
  }
  return (
    <article data-role={props.message.role}>
      <For each={parts()}>{(part) => <PartText part={part} />}</For>
      <Problem text={failure()} />
    </article>
  )
}

const Problem = (props: { text: string | undefined }) => (
  <Show when={props.text}>
    {(text) => (
      <p data-slot="error" role="alert">
        {text()}
      </p>
    )}
  </Show>
)

const PartText = (props: { part: Part }) => {
  const [sync, { t }] = [useSync(), useLanguage()]
  const text = () => {
    const { part } = props
    if (part.type !== "text" || part.synthetic) return undefined
    return sync().data.part_text_accum_delta[part.id] ?? part.text
  }
  const streaming = () => props.part.type === "text" && props.part.time !== undefined && !props.part.time.end
  const tool = () => (props.part.type === "tool" ? props.part : undefined)
  return (
    <Switch>
      <Match when={text()}>
        {(text) => <Markdown text={text()} cacheKey={props.part.id} streaming={streaming()} />}
      </Match>
      <Match when={tool()}>
        {(tool) => (
          <p data-slot="tool" data-state={tool().state.status}>
            <code>{tool().tool}</code> <code>{subjectOf(tool().state)}</code>
            <span>{t(`session.plain.tool.${tool().state.status}`)}</span>
          </p>
        )}
      </Match>
    </Switch>
  )
}
const subjectOf = (state: Extract<Part, { type: "tool" }>["state"]): string => {
  if (state.status === "error") return state.error
  const { command, filePath, pattern } = state.input
  return [command, filePath, pattern].find((value) => typeof value === "string") ?? ""
}
