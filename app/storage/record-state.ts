// What is going on with one record of the page: pure functions of what has happened.
import { mergeStored } from "../../contract/merge.ts"
import type { PersistTarget } from "./keys.ts"

interface Known {
  /** What the store holds as far as the page knows. What was changed here, and what elsewhere, is told from it. */
  readonly base: string
  /** The text on its way to the store. */
  readonly sent?: string | undefined
}

export type RecordState = Known &
  (
    | {
        /** Nobody knows yet what is stored, or it can't be read: what is changed meanwhile is a change of that. */
        readonly name: "reading" | "unreadable"
        readonly isChanged: boolean
      }
    /** The store has all that was changed here. */
    | { readonly name: "resting" }
    /** The store lacks something. */
    | { readonly name: "changed" }
    /** `isChanged`: the text on its way to the store is out of date already. */
    | { readonly name: "writing"; readonly isChanged: boolean }
  )

export type RecordEvent =
  | { readonly type: "changed" }
  | { readonly type: "unreadable" }
  /** The store holds `text`; with that, the page shows `shown`. */
  | { readonly type: "read"; readonly text: string; readonly shown: string }
  | { readonly type: "sent"; readonly text: string }
  /** The store has taken `text`, or refused it and kept what it had. `from`: see `mergeStored`. */
  | { readonly type: "taken" | "refused"; readonly text: string; readonly from: string | undefined }
  /** The record was removed from the store, while the page still shows `shown`. */
  | { readonly type: "removed"; readonly shown: string }

export const isRead = ({ name }: RecordState) => name !== "reading" && name !== "unreadable"
/** Whether the store, or what is on its way there, lacks something. */
export const isChanged = (state: RecordState) => ("isChanged" in state ? state.isChanged : state.name === "changed")

export const nextState = (state: RecordState, event: RecordEvent): RecordState => {
  const { base, sent } = state
  switch (event.type) {
    case "changed":
      return "isChanged" in state ? { ...state, isChanged: true } : { name: "changed", base }
    case "unreadable":
      return state.name === "reading" ? { ...state, name: "unreadable" } : state
    case "read":
      if (isRead(state)) return { ...state, base: event.text }
      return { name: event.shown === event.text ? "resting" : "changed", base: event.text }
    case "sent":
      // a page that may end sends what it has also unread, and goes on reading if it doesn't end
      if (!isRead(state)) return { ...state, sent: event.text }
      if (event.text === (sent ?? base)) return sent === undefined ? { name: "resting", base } : state
      return { name: "writing", base, sent: event.text, isChanged: false }
    case "taken": {
      if (state.name === "resting") return state // removed since
      const stored = mergeStored(base, event.from, event.text)
      if (sent !== event.text) return { ...state, base: stored }
      if (!isRead(state)) return { ...state, base: stored, sent: undefined }
      return { name: isChanged(state) ? "changed" : "resting", base: stored }
    }
    case "refused":
      if (state.name !== "writing") return { ...state, sent: undefined }
      return sent === event.text ? { name: "changed", base } : { ...state, isChanged: true }
    case "removed":
      return { name: "resting", base: event.shown }
  }
}

/**
 * What the page shows once the store turns out to hold `stored`. What the store has taken from this page is its `base`,
 * and so never comes back as another's.
 */
export const withStored = (
  state: RecordState,
  stored: unknown,
  shown: () => string,
  { whole, join }: Pick<PersistTarget, "whole" | "join">,
  isWriting: boolean,
): unknown => {
  if (join && (isChanged(state) || isWriting))
    return join(stored, JSON.parse(shown()), JSON.parse(state.base), isWriting)
  if (!isChanged(state)) return stored
  return JSON.parse(whole ? shown() : mergeStored(JSON.stringify(stored), state.base, shown()))
}
