// Plain pages in place of those that aren't built yet. The state under them is the real one. Whoever builds a page takes
// its stand-in out of here.
import { useNavigate, useParams, useSearchParams } from "@solidjs/router"
import {
  createComputed,
  createEffect,
  createMemo,
  createRoot,
  createSignal,
  ErrorBoundary,
  For,
  Match,
  on,
  onCleanup,
  Show,
  Switch,
  untrack,
  type ParentProps,
} from "solid-js"
import type { Message, Part } from "../../contract/message.ts"
import { serverName, type ServerKey } from "../client/connection.ts"
import { useServer } from "../client/server.ts"
import { useLanguage } from "../i18n/language.tsx"
import { settings } from "../settings.ts"
import { useData } from "../state/data.ts"
import { useLocal } from "../state/local.ts"
import { ModelsProvider } from "../state/models.ts"
import { PromptProvider, usePrompt } from "../state/prompt.ts"
import { useTabs } from "../state/tabs.ts"
import { SDKProvider, useSDK, useServerSync, useSync } from "../sync/contexts.ts"
import { formatServerError, isSessionNotFoundError, sessionTitle, type Translate } from "../sync/error-text.ts"
import { ButtonV2, IconButton } from "../ui/controls/button.tsx"
import { useI18n } from "../ui/i18n.tsx"
import { ProjectAvatar } from "../ui/icons/project-avatar.tsx"
import { showToast } from "../ui/overlays/toast.tsx"
import { DirectoryDataProvider } from "./directory.tsx"
import { ErrorPage } from "./error-page.tsx"
import { projectName, useHomeList, type ProjectSessions } from "./home-list.ts"
import { useOpenProject } from "./window-commands.tsx"
import "./stand-ins.css"

// ---- home ----

export const NewHome = () => {
  const [servers, tabs, { t }] = [useServer(), useTabs(), useLanguage()]
  const [list, openProject] = [useHomeList(), useOpenProject()]
  const open = (sessionId: string) => tabs.select(tabs.addSessionTab({ server: servers.key, sessionId }))
  return (
    <section data-component="sheet" data-page="home">
      <div data-slot="head">
        <h1>{t("home.title")}</h1>
        <p>{t("home.description")}</p>
        <ButtonV2 size="large" icon="folder" onClick={() => void openProject()}>
          {t("home.project.add")}
        </ButtonV2>
      </div>
      {/* by their names: a press on a button isn't lost when a conversation goes on meanwhile */}
      <For each={list().map(({ project }) => project.worktree)} fallback={<p data-slot="empty">{t("home.empty")}</p>}>
        {(worktree) => {
          const entry = createMemo<ProjectSessions>(
            (last) => list().find(({ project }) => project.worktree === worktree) ?? last!,
          )
          const project = () => entry().project
          const titles = createMemo(() => new Map(entry().sessions.map(({ id, title }) => [id, title])))
          return (
            <section data-slot="project">
              <header>
                <ProjectAvatar fallback={projectName(project())} variant={project().icon?.color ?? "blue"} />
                <h2 translate="no">
                  {projectName(project())}
                  <small dir="ltr">{worktree}</small>
                </h2>
                <ButtonV2 icon="edit" onClick={() => void tabs.newDraft({ server: servers.key, directory: worktree })}>
                  {t("command.session.new")}
                </ButtonV2>
              </header>
              <For each={[...titles().keys()]}>
                {(id) => (
                  <button type="button" data-slot="session" translate="no" onClick={() => open(id)}>
                    {sessionTitle(titles().get(id))}
                  </button>
                )}
              </For>
            </section>
          )
        }}
      </For>
    </section>
  )
}

const HomeButton = () => {
  const [navigate, { t }] = [useNavigate(), useLanguage()]
  return <IconButton icon="arrow-left" variant="ghost" aria-label={t("home.title")} onClick={() => navigate("/")} />
}

// ---- a conversation ----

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
  const tool = () => (props.part.type === "tool" ? props.part : undefined)
  return (
    <Switch>
      <Match when={text()}>{(text) => <p data-slot="text">{text()}</p>}</Match>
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

// ---- what waits for the user, and the prompt ----

const Bench = (props: { sessionID?: string; onSend?: (send: Send) => Promise<void> }) => {
  const [sync, sdk, { t }] = [useSync(), useSDK(), useLanguage()]
  const isHere = ({ sessionID }: { sessionID: string }) => sync().session.get(sessionID) !== undefined
  const permission = () => Object.values(sync().data.permission).flatMap((list = []) => list.filter(isHere))[0]
  const question = () => Object.values(sync().data.question).flatMap((list = []) => list.filter(isHere))[0]
  const [isAnswering, setAnswering] = createSignal(false)
  const answer = (send: () => Promise<unknown>) => async () => {
    setAnswering(true)
    await send().catch((error: unknown) => showFailure(t, "common.requestFailed", error))
    setAnswering(false)
  }
  const reply = (reply: "once" | "always" | "reject") =>
    answer(() => sdk().client.permission.reply({ requestID: permission()!.id, reply }))
  return (
    <div data-slot="bench" data-waiting={permission() || question() ? "" : undefined}>
      <div data-slot="column">
        <Show when={permission()}>
          {(request) => (
            <section data-slot="dock">
              <h2>{t("session.plain.permission")}</h2>
              <code>{[request().permission, ...request().patterns].join(" ")}</code>
              <div data-slot="answers">
                <ButtonV2 variant="contrast" disabled={isAnswering()} onClick={reply("once")}>
                  {t("ui.permission.allowOnce")}
                </ButtonV2>
                <ButtonV2 disabled={isAnswering()} onClick={reply("always")}>
                  {t("ui.permission.allowAlways")}
                </ButtonV2>
                <ButtonV2 variant="ghost" disabled={isAnswering()} onClick={reply("reject")}>
                  {t("ui.permission.deny")}
                </ButtonV2>
              </div>
            </section>
          )}
        </Show>
        <Show when={question()}>
          {(request) => (
            <section data-slot="dock">
              <For each={request().questions}>{({ question }) => <h2 translate="no">{question}</h2>}</For>
              <div data-slot="answers">
                <ButtonV2
                  disabled={isAnswering()}
                  onClick={answer(() => sdk().client.question.reject({ requestID: request().id }))}
                >
                  {t("session.plain.question.reject")}
                </ButtonV2>
              </div>
            </section>
          )}
        </Show>
        <PromptField {...props} />
      </div>
    </div>
  )
}

const showFailure = (t: Translate, key: string, error: unknown) =>
  showToast({ variant: "error", title: t(key), description: formatServerError(error, t) })

type Send = (sessionID: string) => Promise<void>

const PromptField = (props: { sessionID?: string; onSend?: (send: Send) => Promise<void> }) => {
  const [prompt, local, sync, sdk, { t }] = [usePrompt(), useLocal(), useSync(), useSDK(), useLanguage()]
  const [isSending, setSending] = createSignal(false)
  const text = () => prompt.current().reduce((all, part) => all + ("content" in part ? part.content : ""), "")
  const isWorking = () => props.sessionID !== undefined && sync().data.session_working(props.sessionID)

  /** Who writes faster than the folder loads needn't send twice. */
  const chosen = () =>
    new Promise<void>((resolve) =>
      createRoot((dispose) =>
        createEffect(() => {
          // what can't be loaded never gets complete
          const timer = setTimeout(resolve, settings.PROMPT_PATIENCE_MS)
          onCleanup(() => clearTimeout(timer))
          if (!(local.agent.current() && local.model.current()) && sync().status !== "complete") return
          resolve()
          queueMicrotask(dispose)
        }),
      ),
    )

  const submit = async () => {
    const content = text().trim()
    if (!content || isSending()) return
    setSending(true)
    await chosen()
    const [agent, model] = [local.agent.current(), local.model.current()]
    if (!agent || !model) {
      setSending(false)
      showToast({ title: t("prompt.toast.modelAgentRequired.title") })
      return
    }
    const session = prompt.capture()
    const send: Send = async (sessionID) => {
      const variant = local.model.variant.current()
      await sdk().client.session.promptAsync({
        sessionID: sessionID as never,
        agent: agent.name,
        model: { providerID: model.provider.id, modelID: model.id },
        ...(variant !== undefined && { variant }),
        parts: [{ type: "text", text: content }],
      })
      session.reset()
    }
    try {
      await (props.onSend ? props.onSend(send) : send(props.sessionID!))
    } catch (error) {
      showFailure(t, "prompt.toast.promptSendFailed.title", error)
    } finally {
      setSending(false)
    }
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.shiftKey || event.isComposing) return
    event.preventDefault()
    void submit()
  }
  const stop = () =>
    sdk()
      .client.session.abort({ sessionID: props.sessionID as never })
      .catch((error: unknown) => showFailure(t, "common.requestFailed", error))

  return (
    <form
      data-slot="composer"
      onSubmit={(event) => {
        event.preventDefault()
        void submit()
      }}
    >
      <textarea
        rows={3}
        autofocus
        placeholder={t("prompt.placeholder.simple")}
        aria-label={t("prompt.placeholder.simple")}
        value={text()}
        onInput={({ currentTarget: { value, selectionStart } }) =>
          prompt.set([{ type: "text", content: value, start: 0, end: value.length }], selectionStart)
        }
        onKeyDown={onKeyDown}
      />
      <div data-slot="tools">
        <select
          aria-label={t("session.plain.agent")}
          translate="no"
          onChange={(event) => local.agent.set(event.currentTarget.value)}
        >
          <For each={local.agent.list()}>
            {({ name }) => <option selected={name === local.agent.current()?.name}>{name}</option>}
          </For>
        </select>
        <select
          aria-label={t("session.plain.model")}
          translate="no"
          onChange={({ currentTarget: { value } }) => {
            const chosen = local.model.list()[Number(value)]
            if (chosen) void local.model.set({ providerID: chosen.provider.id, modelID: chosen.id }, { recent: true })
          }}
        >
          <For each={local.model.list()}>
            {(model, index) => (
              <option value={index()} selected={isSame(model, local.model.current())}>
                {model.name}
              </option>
            )}
          </For>
        </select>
        <Show when={isWorking()}>
          <ButtonV2 variant="neutral" onClick={() => void stop()}>
            {t("prompt.stop")}
          </ButtonV2>
        </Show>
        <ButtonV2 type="submit" variant="contrast" disabled={!text().trim() || isSending()}>
          {t("prompt.submit")}
        </ButtonV2>
      </div>
    </form>
  )
}
interface Chosen {
  readonly id: string
  readonly provider: { readonly id: string }
}
const isSame = (a: Chosen, b: Chosen | undefined) => a.id === b?.id && a.provider.id === b.provider.id

/** Makes the session when its first prompt is sent. */
export const NewSession = () => {
  const [tabs, local, sdk, sync, { t }] = [useTabs(), useLocal(), useSDK(), useSync(), useLanguage()]
  const [search] = useSearchParams<{ draftId: string }>()
  const send = async (prompt: Send) => {
    const { draftID, server, directory } = tabs.draft(search.draftId!)
    const { client } = sdk()
    const { data: session } = await client.session.create({ directory })
    try {
      await prompt(session.id)
    } catch (error) {
      await client.session.delete({ sessionID: session.id }).catch(() => {})
      throw error
    }
    sync().session.remember(session)
    local.session.promote(directory, session.id)
    await tabs.promoteDraft(draftID, { server, sessionId: session.id })
  }
  return (
    <section data-component="sheet" data-page="draft">
      <header>
        <HomeButton />
        <h1>{t("command.session.new")}</h1>
        <small dir="ltr" translate="no">
          {sdk().directory}
        </small>
      </header>
      <Bench onSend={send} />
    </section>
  )
}

// ---- files ----

/** The text of a file. */
export const File = (props: Record<string, unknown>) => (
  <pre data-component="file-text">{typeof props.text === "string" ? props.text : ""}</pre>
)
