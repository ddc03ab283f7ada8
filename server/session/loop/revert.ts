import { Context, Effect, Layer } from "effect"
import type { MessageID, PartID, SessionID } from "../../../contract/identifier.ts"
import type { WithParts } from "../../../contract/message.ts"
import { SessionDiff } from "../../../contract/session.ts"
import type { Session as Info } from "../../../contract/session.ts"
import { Snapshot, snapshotNode } from "../../runtime/git/snapshot.ts"
import type { SnapshotError } from "../../runtime/git/snapshot.ts"
import { makeGlobalNode } from "../../runtime/node.ts"
import { InstanceStore, instanceStoreNode } from "../../runtime/project/instance-store.ts"
import { requireInstance } from "../../runtime/project/instance.ts"
import { largestWholePatch } from "../../runtime/settings.ts"
import { Database, databaseNode } from "../../runtime/store/database.ts"
import { EventV2Bridge, eventBridgeNode } from "../../runtime/store/event-bridge.ts"
import { Storage, storageNode } from "../../runtime/store/storage.ts"
import { withLock } from "../../runtime/system/lock.ts"
import { SessionRunState, sessionRunStateNode } from "../run-state.ts"
import type { SessionBusyError } from "../run-state.ts"
import { Session, sessionDiffKey, sessionNode } from "../session.ts"
import type { SessionNotFoundError } from "../session.ts"
import { SessionSummary, sessionSummaryNode } from "./summary.ts"

export interface RevertInput {
  readonly sessionID: SessionID
  readonly messageID: MessageID
  readonly partID?: PartID | undefined
}
type Refusal = SessionBusyError | SessionNotFoundError | SnapshotError

/** Takes turns back with their files. Their messages stay until the user goes on, so that it can be undone. */
export class SessionRevert extends Context.Service<
  SessionRevert,
  {
    readonly revert: (input: RevertInput) => Effect.Effect<Info, Refusal>
    /** A file that the user has changed since the revert keeps that change. */
    readonly unrevert: (input: { readonly sessionID: SessionID }) => Effect.Effect<Info, Refusal>
    /** Removes for good what a pending revert has taken back. */
    readonly cleanup: (session: Info) => Effect.Effect<void>
    /** Waits for a revert under way; then `cleanup` and the storing of a new message, both or neither. */
    readonly goOn: <A, E>(sessionID: SessionID, store: Effect.Effect<A, E>) => Effect.Effect<A, E>
    /** Also waits for one under way. */
    readonly isPending: (sessionID: SessionID) => Effect.Effect<boolean>
  }
>()("@kestrune/SessionRevert") {}

/** Where a revert begins, and the patches after that. Nothing when the messages don't have the place. */
const findTarget = (messages: ReadonlyArray<WithParts>, { messageID, partID }: Omit<RevertInput, "sessionID">) => {
  const parts = messages.flatMap(({ parts }) => parts)
  const at = parts.findIndex((part) => (partID ? part.id === partID : part.messageID === messageID))
  const target = parts[at]
  if (!target) return undefined
  const isInside = parts
    .slice(0, at)
    .some(({ messageID, type }) => messageID === target.messageID && (type === "text" || type === "tool"))
  const own = messages.findIndex(({ info }) => info.id === target.messageID)
  const user = messages.findLastIndex(({ info }, index) => index <= own && info.role === "user")
  const taken = messages.slice(isInside || user < 0 ? own : user)
  // a whole turn goes with the files of its earlier steps too
  const after = isInside ? parts.slice(at) : taken.flatMap(({ parts }) => parts)
  return {
    start: { messageID: taken[0]!.info.id, ...(isInside && { partID: target.id }) },
    taken,
    patches: after.filter((part) => part.type === "patch"),
  }
}

const layer = Layer.effect(
  SessionRevert,
  Effect.gen(function* () {
    const { transaction } = yield* Database
    const sessions = yield* Session
    const runs = yield* SessionRunState
    const snapshots = yield* Snapshot
    const summaries = yield* SessionSummary
    const storage = yield* Storage
    const events = yield* EventV2Bridge
    const instances = yield* InstanceStore

    const exclusively = (sessionID: SessionID) => withLock(`revert:${sessionID}`)
    const find = (sessionID: SessionID) => Effect.orElseSucceed(sessions.get(sessionID), () => undefined)

    /** In the session's own directory, wherever the request came from; and to its end, also when the client leaves. */
    const whileIdle = (sessionID: SessionID, change: (session: Info) => Effect.Effect<void, Refusal>) =>
      Effect.gen(function* () {
        yield* runs.assertNotBusy(sessionID)
        const session = yield* sessions.get(sessionID)
        const { directory } = session
        // in a workspace the request has been brought to the right one
        if (session.workspaceID || directory === (yield* requireInstance).directory) yield* change(session)
        else yield* Effect.catchTag(instances.provide({ directory }, change(session)), "InstanceError", Effect.die)
        return yield* sessions.get(sessionID)
      }).pipe(Effect.uninterruptible, exclusively(sessionID))

    const undo = ({ revert }: Info) =>
      revert?.snapshot ? snapshots.restore(revert.snapshot, revert.reverted) : Effect.void

    const revert = Effect.fnUntraced(function* (session: Info, input: RevertInput) {
      const { sessionID } = input
      const target = findTarget(yield* sessions.messages({ sessionID }), input)
      if (!target) return
      yield* undo(session)
      const around = yield* snapshots.revert(target.patches)
      const text = around ? yield* snapshots.diff(around.before, around.after) : ""
      const diff = yield* summaries.computeDiff({ messages: target.taken })
      yield* Effect.ignore(storage.write(sessionDiffKey(sessionID), diff))
      yield* events.publish(SessionDiff, { sessionID, diff })
      const sum = (count: "additions" | "deletions") => diff.reduce((sum, file) => sum + file[count], 0)
      // the record goes to every page with each list of sessions
      const files = around && {
        snapshot: around.before,
        reverted: around.after,
        ...(text.length <= largestWholePatch && { diff: text }),
      }
      yield* sessions.setRevert({
        sessionID,
        revert: { ...target.start, ...files },
        summary: { additions: sum("additions"), deletions: sum("deletions"), files: diff.length },
      })
    })

    const cleanup = Effect.fn("SessionRevert.cleanup")(function* ({ id: sessionID, revert }: Info) {
      if (!revert) return
      const { messageID, partID } = revert
      for (const { info, parts } of yield* sessions.since({ sessionID, messageID })) {
        if (info.id !== messageID || !partID) {
          yield* sessions.removeMessage({ sessionID, messageID: info.id })
          continue
        }
        const first = parts.findIndex(({ id }) => id === partID)
        for (const { id } of first < 0 ? [] : parts.slice(first))
          yield* sessions.removePart({ sessionID, messageID, partID: id })
      }
      yield* Effect.ignore(sessions.clearRevert(sessionID))
    })

    return SessionRevert.of({
      revert: Effect.fn("SessionRevert.revert")((input) =>
        whileIdle(input.sessionID, (session) => revert(session, input)),
      ),
      unrevert: Effect.fn("SessionRevert.unrevert")(function* ({ sessionID }) {
        yield* Effect.logInfo("unreverting", { sessionID })
        return yield* whileIdle(sessionID, (session) =>
          session.revert ? Effect.andThen(undo(session), sessions.clearRevert(sessionID)) : Effect.void,
        )
      }),
      cleanup,
      goOn: (sessionID, store) =>
        Effect.flatMap(find(sessionID), (session) => (session ? cleanup(session) : Effect.void)).pipe(
          Effect.andThen(store),
          transaction,
          exclusively(sessionID),
        ),
      isPending: (sessionID) =>
        Effect.map(find(sessionID), (session) => session?.revert !== undefined).pipe(exclusively(sessionID)),
    })
  }),
)

export const sessionRevertNode = makeGlobalNode({
  service: SessionRevert,
  implementation: layer,
  dependencies: [
    databaseNode,
    sessionNode,
    sessionRunStateNode,
    snapshotNode,
    sessionSummaryNode,
    storageNode,
    eventBridgeNode,
    instanceStoreNode,
  ],
})
