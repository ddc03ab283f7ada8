// What each kind of row shows.
import { createMemo, Match, Show, Switch } from "solid-js"
import type { MessageError } from "../../../contract/message.ts"
import { useLanguage } from "../../i18n/language.tsx"
import { Column } from "../../session-layout/column.tsx"
import { useSettings } from "../../settings/settings.tsx"
import { formatServerError } from "../../sync/error-text.ts"
import { TextReveal } from "../../ui/status/text-reveal.tsx"
import { TextShimmer } from "../../ui/status/text-shimmer.tsx"
import { ActivityBlock } from "./activity.tsx"
import { AssistantGroup } from "./assistant-group.tsx"
import { ToolSign } from "./basic-tool.tsx"
import { useParts } from "./context.ts"
import { TimelineDiffSummaryRow } from "./result.tsx"
import { SessionRetry } from "./retry.tsx"
import { MessageComment } from "./rows/comment.ts"
import type { RowOf, TimelineRow } from "./rows/rows.ts"
import { textOf } from "./rows/tool-call.ts"
import { reasoningHeading, unwrapErrorMessage } from "./rows/turn-result.ts"
import { MessageDivider } from "./text-parts.tsx"
import { Message } from "./user-message.tsx"
import type { TimelineView } from "./view.ts"
import "./row.css"

export const TimelineRowView = (props: { row: TimelineRow; view: TimelineView; onContentRendered: () => void }) => {
  const as = <Tag extends TimelineRow["_tag"]>(tag: Tag) =>
    props.row._tag === tag ? (props.row as RowOf<Tag>) : undefined
  const retry = () => {
    const status = props.view.status()
    return status.type === "retry" ? status : undefined
  }
  return (
    <Column
      id={as("UserMessage") ? `message-${props.row.userMessageID}` : undefined}
      data-timeline-row={props.row._tag}
      data-message-id={as("TurnGap") ? undefined : props.row.userMessageID}
      aria-hidden={as("TurnGap") ? true : undefined}
    >
      <Switch>
        <Match when={as("TurnGap")}>
          <hr />
        </Match>
        <Match when={as("UserMessage")}>
          <UserRow id={props.row.userMessageID} view={props.view} />
        </Match>
        <Match when={as("TurnDivider")}>{(row) => <DividerRow label={row().label} />}</Match>
        <Match when={as("AssistantPart")}>
          {(row) => <AssistantRow row={row()} view={props.view} onContentRendered={props.onContentRendered} />}
        </Match>
        <Match when={as("Activity")}>{(row) => <ActivityBlock row={row()} view={props.view} />}</Match>
        <Match when={as("Thinking")}>
          <ThinkingRow id={props.row.userMessageID} view={props.view} />
        </Match>
        <Match when={as("Retry") && retry()}>{(status) => <SessionRetry status={status()} />}</Match>
        <Match when={as("DiffSummary")}>{(row) => <TimelineDiffSummaryRow row={row()} view={props.view} />}</Match>
        <Match when={as("Error")}>{(row) => <ErrorRow error={row().error} />}</Match>
      </Switch>
    </Column>
  )
}

const UserRow = (props: { id: string; view: TimelineView }) => {
  const { partsOf } = useParts()
  const message = createMemo(() => {
    const message = props.view.projection.message(props.id)
    return message?.role === "user" ? message : undefined
  })
  const comments = createMemo(() => partsOf(props.id).flatMap((part) => MessageComment.fromPart(part) ?? []))
  return (
    <Show when={message()}>
      {(message) => (
        <div aria-live="off">
          <Message message={message()} parts={partsOf(props.id)} actions={props.view.actions} comments={comments()} />
        </div>
      )}
    </Show>
  )
}

const DividerRow = (props: { label: RowOf<"TurnDivider">["label"] }) => {
  const { t } = useLanguage()
  return (
    <Show
      when={props.label === "compacting"}
      fallback={
        <MessageDivider
          label={t(props.label === "compaction" ? "ui.messagePart.compaction" : "ui.message.interrupted")}
        />
      }
    >
      <p data-component="turn-status" role="status">
        <TextShimmer text={t("corvane.session.compacting")} />
      </p>
    </Show>
  )
}

const AssistantRow = (props: { row: RowOf<"AssistantPart">; view: TimelineView; onContentRendered: () => void }) => {
  /** A screen reader waits for a text until it is whole. It isn't hidden: what it holds can be reached by keys. */
  const isUnfinished = () => {
    const { group, userMessageID } = props.row
    return (
      group.type === "part" && props.view.workingTurn(userMessageID) && props.view.partOf(group.ref)?.type === "text"
    )
  }
  return (
    <div data-follows={props.row.previousAssistantPart ? "" : undefined} aria-busy={isUnfinished() || undefined}>
      <AssistantGroup
        view={props.view}
        userMessageID={props.row.userMessageID}
        group={props.row.group}
        onContentRendered={props.onContentRendered}
      />
    </div>
  )
}

const ThinkingRow = (props: { id: string; view: TimelineView }) => {
  const { t } = useLanguage()
  const { general } = useSettings()
  const { partsOf } = useParts()
  const heading = createMemo(() =>
    props.view.projection
      .assistantsOf(props.id)
      .values()
      .flatMap(({ id, summary }) => (summary ? [] : partsOf(id)))
      .map((part) => (part.type === "reasoning" ? reasoningHeading(part.text) : undefined))
      .find(Boolean),
  )
  return (
    <p data-component="turn-status">
      <TextShimmer text={t("ui.sessionTurn.status.thinking")} />
      <Show when={!general.showReasoningSummaries() && heading()}>
        <TextReveal text={heading()} travel={25} duration={700} truncate />
      </Show>
    </p>
  )
}

const ErrorRow = (props: { error: MessageError }) => {
  const { t } = useLanguage()
  const text = createMemo(() =>
    formatServerError(props.error, t, unwrapErrorMessage(textOf(props.error.data?.message))),
  )
  const firstSentence = () => /^.*?(?:[.!?](?=\s)|$)/m.exec(text())![0]
  return (
    <div data-component="turn-error" role="alert">
      <ToolSign icon="warning" />
      <p data-slot="turn-error-text" dir="auto" translate="no">
        <b>{firstSentence()}</b>
        <span>{text().slice(firstSentence().length)}</span>
      </p>
    </div>
  )
}
