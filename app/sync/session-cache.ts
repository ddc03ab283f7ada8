// All that the page knows about the conversations of one server.
import type { SetStoreFunction } from "solid-js/store"
import type { KnownEvent, PageEvent } from "../client/event.ts"
import type { EventV2, SessionMessageV2 } from "../client/records.ts"
import type { FileDiff } from "../../contract/file-diff.ts"
import type { Message, Part } from "../../contract/message.ts"
import type { PermissionRequest } from "../../contract/permission.ts"
import type { QuestionRequest } from "../../contract/question.ts"
import type { Session, SessionStatus } from "../../contract/session.ts"
import type { Todo } from "../../contract/todo.ts"

/** By session, unless it says otherwise. An absent entry was never loaded, or is gone again. */
export interface SessionData {
  info: Record<string, Session | undefined>
  /** Absent: idle. */
  session_status: Record<string, SessionStatus | undefined>
  session_diff: Record<string, ReadonlyArray<FileDiff> | undefined>
  todo: Record<string, ReadonlyArray<Todo> | undefined>
  permission: Record<string, PermissionRequest[] | undefined>
  question: Record<string, QuestionRequest[] | undefined>
  /** The loaded window, in the conversation's order. */
  message: Record<string, Message[] | undefined>
  /** The history as a second-generation server tells it. */
  session_message: Record<string, SessionMessageV2[] | undefined>
  /** By message, in the order of their ids. */
  part: Record<string, Part[] | undefined>
  /** By part: the whole text while it grows. Show it in place of the part's own. */
  part_text_accum_delta: Record<string, string | undefined>
  session_working(id: string): boolean
}

export interface Lineage {
  session: Session
  /** The conversation that it belongs to: itself, or the parent of all its parents. */
  root: Session
}

export interface OptimisticInput {
  sessionID: string
  message: Message
  parts: Part[]
}

export interface SessionCache {
  readonly data: SessionData
  readonly set: SetStoreFunction<SessionData>
  /** What is known; no request. */
  get(id: string): Session | undefined
  peek(id: string): Session | undefined
  remember(session: Session): Session
  /** Asks the server for what isn't known, or with `force` in any case. */
  resolve(id: string, options?: { force?: boolean }): Promise<Session>
  readonly lineage: {
    peek(id: string): Lineage | undefined
    resolve(id: string): Promise<Lineage>
  }
  /** Loads the session and its newest messages, if they aren't here. With `force` the result holds all that was stored before the call. */
  sync(id: string, options?: { force?: boolean; messageLimit?: number }): Promise<void>
  prefetch(id: string, limit: number): Promise<void>
  shouldPrefetch(id: string, limit: number): boolean
  /** Whether the messages were loaded in the last `ttl` milliseconds. */
  fresh(id: string, ttl: number): boolean
  /** Messages that the user sees before the server has them. */
  readonly optimistic: {
    add(input: OptimisticInput): void
    remove(input: { sessionID: string; messageID: string }): void
  }
  todo(id: string, request?: { force?: boolean }): Promise<void>
  readonly history: {
    /** Whether the server has older messages. */
    more(id: string): boolean
    loading(id: string): boolean
    loadMore(id: string, count?: number): Promise<void>
  }
  /** Forgets the content, unless somebody needs it. */
  evict(id: string): void
  /** Keeps the content until as many `unpin` calls. */
  pin(id: string): void
  unpin(id: string): void
  apply(event: KnownEvent | PageEvent): void
  applyV2(event: EventV2): void
}
