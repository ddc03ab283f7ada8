import { Context, type Effect, type Stream } from "effect"
import type { Definition, EventLocation, PublishedEvent } from "../../contract/event.ts"
import type { EventID } from "../../contract/identifier.ts"
import { unbound } from "./node.ts"

export interface PublishOptions {
  readonly id?: EventID
  readonly metadata?: Readonly<Record<string, unknown>>
  /** Without it: the current location, where there is one. */
  readonly location?: EventLocation
  /** Runs inside the transaction that stores the event. */
  readonly commit?: (seq: number) => Effect.Effect<void, unknown>
  /** Only tells listeners and subscribers, and stores nothing, of a durable type too. */
  readonly live?: boolean
}

/** A stored event as another server sends it. `type` is the versioned type. */
export interface SerializedEvent {
  readonly id: EventID
  readonly type: string
  readonly seq: number
  readonly aggregateID: string
  readonly data: Readonly<Record<string, unknown>>
}

export interface ReplayOptions {
  readonly ownerID?: string
  /** An aggregate of another owner is refused instead of left alone. */
  readonly strictOwner?: boolean
  /** Tells listeners and subscribers too. */
  readonly publish?: boolean
}

/** Publishes events, stores those of durable types first, and replays those of other servers. */
export class Event extends Context.Service<
  Event,
  {
    readonly publish: <D extends Definition>(
      definition: D,
      data: D["data"]["Type"],
      options?: PublishOptions,
    ) => Effect.Effect<PublishedEvent<D>>
    /** Events of one type from the moment on in which the stream runs. */
    readonly subscribe: <D extends Definition>(definition: D) => Stream.Stream<PublishedEvent<D>>
    readonly all: () => Stream.Stream<PublishedEvent>
    /** An aggregate's stored events after a sequence number, then each new one. */
    readonly durable: (from: { readonly aggregateID: string; readonly after?: number }) => Stream.Stream<PublishedEvent>
    /** Calls the listener inside each `publish`, before the subscribers. The result removes it again. */
    readonly listen: (
      listener: (event: PublishedEvent) => Effect.Effect<void, unknown>,
    ) => Effect.Effect<Effect.Effect<void>>
    /** Writes tables from a durable event, inside the transaction that stores it; a failure undoes both. */
    readonly project: <D extends Definition>(
      definition: D,
      projector: (event: PublishedEvent<D>) => Effect.Effect<void, unknown>,
    ) => Effect.Effect<void>
    readonly replay: (event: SerializedEvent, options?: ReplayOptions) => Effect.Effect<void>
    /** Events of one aggregate without a gap. Answers the aggregate. */
    readonly replayAll: (
      events: ReadonlyArray<SerializedEvent>,
      options?: ReplayOptions,
    ) => Effect.Effect<string | undefined>
    /** Deletes an aggregate's whole history. */
    readonly remove: (aggregateID: string) => Effect.Effect<void>
    readonly claim: (aggregateID: string, ownerID: string) => Effect.Effect<void>
  }
>()("@kestrune/Event") {}

export const eventNode = unbound(Event, "global")
