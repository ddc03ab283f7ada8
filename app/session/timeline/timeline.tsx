// Stand-in until F2
import { For, Match, Show, Switch, untrack } from "solid-js"
import type { Message, Part } from "../../../contract/message.ts"
import { showFailure } from "../../composer/stand-in.tsx"
import { useLanguage } from "../../i18n/language.tsx"
import { Column } from "../../session-layout/column.tsx"
import { useSync } from "../../sync/contexts.ts"
import { formatServerError } from "../../sync/error-text.ts"
import { ButtonV2 } from "../../ui/controls/button.tsx"
import { useI18n } from "../../ui/i18n.tsx"
import type { Attachment } from "../attachment.ts"
import type { SessionPageState } from "../page-state.ts"
import type { Revert } from "../revert.ts"
import type { SessionReview } from "../review.tsx"
import type { SessionScroll } from "../scroll.ts"
import { TimelineHeader } from "./header.tsx"
import { Markdown } from "../../markdown/markdown.tsx"
import "./timeline.css"

export const MessageTimeline = (props: {
  page: SessionPageState
  scroll: SessionScroll
  review: SessionReview
  actions: { revert: Revert["revert"]; openAttachment: (file: Attachment) => void }
  openPreview: ((source: { url: string } | { file: string }) => void) | undefined
}) => {
  const sync = useSync()
  const ui = useI18n()
  const { t } = useLanguage()
  const { sessionID, timeline } = untrack(() => props.page)
  const retry = () => {
    const status = sync().data.session_status[sessionID() ?? ""]
    return status?.type === "retry"
      ? ui.t("ui.sessionTurn.retry.attemptLine", { line: status.message, attempt: status.attempt })
      : undefined
  }
  let view!: HTMLDivElement
  // the newest text stays in sight, unless the reader has gone back
  let isAtEnd = true
  const toEnd = () => void (isAtEnd && (view.scrollTop = view.scrollHeight))
  const observer = new ResizeObserver(toEnd)
  untrack(() => props.scroll).setScrollToEnd(() => (view.scrollTop = view.scrollHeight))
  return (
    <>
      <header data-session-title>
        <TimelineHeader page={props.page} />
      </header>
      <div
        data-slot="talk"
        ref={view}
        onScroll={() => (isAtEnd = view.scrollHeight - view.scrollTop - view.clientHeight < 40)}
      >
        <Column translate="no" ref={(column) => observer.observe(column)}>
          <Show when={timeline.history.more()}>
            <ButtonV2
              variant="ghost"
              disabled={timeline.history.loading()}
              onClick={() =>
                void timeline.history
                  .loadOlder()
                  .catch((error: unknown) => showFailure(t, "common.requestFailed", error))
              }
            >
              {t("session.plain.older")}
            </ButtonV2>
          </Show>
          <For each={timeline.messages()}>{(message) => <MessageText message={message} />}</For>
          <Problem text={retry()} />
        </Column>
      </div>
    </>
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
