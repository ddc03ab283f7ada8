import { Context, Schema } from "effect"
import type { Effect } from "effect"
import type { MessageID, PartID, SessionID, WorkspaceID } from "../../contract/identifier.ts"
import type { Message, Part, WithParts } from "../../contract/message.ts"
import type { PermissionRuleset } from "../../contract/permission.ts"
import type {
  GlobalSession,
  Session as Info,
  SessionModel,
  SessionRevert,
  SessionSummary,
} from "../../contract/session.ts"
import { unbound } from "../runtime/node.ts"

export class SessionNotFoundError extends Schema.TaggedError<SessionNotFoundError>()("SessionNotFoundError", {
  sessionID: Schema.String,
  message: Schema.String,
}) {}

/** A session at work refuses what would change its messages under the agent's hands. */
export class SessionBusyError extends Schema.TaggedError<SessionBusyError>()("SessionBusyError", {
  sessionID: Schema.String,
}) {}

type Change<Fields> = (input: { readonly sessionID: SessionID } & Fields) => Effect.Effect<void, SessionNotFoundError>

/** Sessions with their messages and parts. Every change is stored and published. */
export class Session extends Context.Service<
  Session,
  {
    /** In the current instance. */
    readonly create: (input?: {
      readonly parentID?: SessionID
      readonly title?: string
      readonly agent?: string
      readonly model?: SessionModel
      readonly metadata?: Readonly<Record<string, unknown>>
      readonly permission?: PermissionRuleset
      readonly workspaceID?: WorkspaceID
    }) => Effect.Effect<Info>
    /** A new session with a copy of what stands before the message, or of everything. */
    readonly fork: (input: {
      readonly sessionID: SessionID
      readonly messageID?: MessageID
    }) => Effect.Effect<Info, SessionNotFoundError>
    readonly get: (sessionID: SessionID) => Effect.Effect<Info, SessionNotFoundError>
    readonly children: (sessionID: SessionID) => Effect.Effect<ReadonlyArray<Info>>
    /** With the sessions below it. Nothing of them is left, in the event log neither. */
    readonly remove: (sessionID: SessionID) => Effect.Effect<void, SessionNotFoundError>

    readonly setTitle: Change<{ readonly title: string }>
    /** Without a time the session comes back from the archive. */
    readonly setArchived: Change<{ readonly time?: number }>
    readonly setMetadata: Change<{ readonly metadata: Readonly<Record<string, unknown>> }>
    readonly setPermission: Change<{ readonly permission: PermissionRuleset }>
    readonly setAgentModel: Change<{ readonly agent: string; readonly model: SessionModel; readonly time: number }>
    readonly setWorkspace: Change<{ readonly workspaceID?: WorkspaceID }>
    readonly setSummary: Change<{ readonly summary: SessionSummary }>
    readonly setRevert: Change<{ readonly revert?: SessionRevert; readonly summary?: SessionSummary }>
    readonly clearRevert: (sessionID: SessionID) => Effect.Effect<void, SessionNotFoundError>
    /** Adds a step's cost and tokens. `time.updated` stays. */
    readonly addUsage: Change<Pick<Required<Info>, "cost" | "tokens">>

    /** Oldest first; with a limit the newest ones. Parts in progress show what they have so far. */
    readonly messages: (input: {
      readonly sessionID: SessionID
      readonly limit?: number
    }) => Effect.Effect<ReadonlyArray<WithParts>>
    /** One page, oldest first. `before` takes the `cursor` of the page that follows it; the oldest page has none. */
    readonly page: (input: {
      readonly sessionID: SessionID
      readonly limit: number
      readonly before?: string
    }) => Effect.Effect<{ readonly messages: ReadonlyArray<WithParts>; readonly cursor?: string }>
    /** The newest message that satisfies the predicate. */
    readonly findMessage: (
      sessionID: SessionID,
      predicate: (message: WithParts) => boolean,
    ) => Effect.Effect<WithParts | undefined>
    /** When a new message is created: after everything that the session holds, whatever the clock says. */
    readonly nextTime: (sessionID: SessionID) => Effect.Effect<number>

    readonly updateMessage: <M extends Message>(message: M) => Effect.Effect<M>
    readonly updatePart: <P extends Part>(part: P) => Effect.Effect<P>
    /** Shows a part in progress without storing it; `updatePart` ends that. */
    readonly progressPart: <P extends Part>(part: P) => Effect.Effect<P>
    /** Appends text to a field of a part that `updatePart` or `progressPart` has announced. */
    readonly appendToPart: (input: {
      readonly sessionID: SessionID
      readonly messageID: MessageID
      readonly partID: PartID
      readonly field: "text" | "raw"
      readonly delta: string
    }) => Effect.Effect<void>
    readonly removeMessage: (input: {
      readonly sessionID: SessionID
      readonly messageID: MessageID
    }) => Effect.Effect<void>
    readonly removePart: (input: {
      readonly sessionID: SessionID
      readonly messageID: MessageID
      readonly partID: PartID
    }) => Effect.Effect<void>

    /**
     * Sessions of all projects, the last changed first. `cursor` is the `time.updated` of the last one shown; no two
     * sessions have the same.
     */
    readonly listGlobal: (query?: {
      readonly directory?: string
      /** Only sessions without a parent. */
      readonly roots?: boolean
      readonly start?: number
      readonly cursor?: number
      readonly search?: string
      readonly limit?: number
      /** Archived sessions too. */
      readonly archived?: boolean
    }) => Effect.Effect<ReadonlyArray<GlobalSession>>
  }
>()("@kestrune/Session") {}

export const sessionNode = unbound(Session, "global")
