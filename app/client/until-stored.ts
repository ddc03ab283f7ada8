// A server answers a command, a line of the shell or a compaction when its turn has ended. The turn needs no connection,
// but the page has only six to a host: with five turns and the event stream, nothing else would get through.
import type { EventStream, PageEvent } from "./event.ts"

interface Stored {
  readonly listen: EventStream["listen"]
  /** Whether the event tells of the message. Without it the answer is waited for. */
  readonly tells: ((event: PageEvent) => boolean) | undefined
  readonly request: (options: { signal: AbortSignal }) => Promise<unknown>
  /** Asks the server, for what it has told while the event stream was broken. */
  readonly isStored?: () => Promise<unknown>
}

export const messageIDOf = (id: string): string => id.replace(/^evt_/, "msg_")

/** `id` names the message: its own identifier, or that of the event which makes it. */
export const tellsOfMessage = (id: string | undefined): Stored["tells"] =>
  id === undefined
    ? undefined
    : ({ type, id: event, properties }) =>
        (type === "message.updated" && properties.info.id === messageIDOf(id)) ||
        (type === "session.shell.started" && event !== undefined && messageIDOf(event) === messageIDOf(id))

export const tellsOfCompaction =
  (sessionID: string) =>
  ({ type, properties: { part } }: PageEvent): boolean =>
    type === "message.part.updated" && part.type === "compaction" && !part.auto && part.sessionID === sessionID

/** Settles when the message is stored, and ends the request then. What fails earlier rejects. */
export const untilStored = async ({ listen, tells, request, isStored }: Stored): Promise<void> => {
  const connection = new AbortController()
  const answer = request({ signal: connection.signal })
  if (!tells) return void (await answer)
  const told = Promise.withResolvers<void>()
  const stop = listen(({ details }) => {
    if (tells(details)) told.resolve()
    if (details.type === "server.connected")
      isStored?.().then(
        () => told.resolve(),
        () => {},
      )
  })
  try {
    await Promise.race([told.promise, answer])
  } finally {
    stop()
    connection.abort()
  }
}
