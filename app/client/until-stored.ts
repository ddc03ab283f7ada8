// A server answers a command or a line of the shell when its turn has ended. The turn needs no connection, but the page
// has only six to a host: with five turns and the event stream, nothing else would get through.
import type { EventStream, PageEvent } from "./event.ts"

interface Stored {
  readonly listen: EventStream["listen"]
  /** Names the message: its own identifier, or that of the event which makes it. */
  readonly id: string | undefined
  readonly request: (options: { signal: AbortSignal }) => Promise<unknown>
  /** Asks the server, for what it has told while the event stream was broken. */
  readonly isStored: () => Promise<unknown>
}

export const messageIDOf = (id: string): string => id.replace(/^evt_/, "msg_")

const tellsOf = ({ type, id, properties }: PageEvent): string | undefined => {
  if (type === "message.updated") return properties.info.id
  return type === "session.shell.started" && id ? messageIDOf(id) : undefined
}

/** Settles when the message is stored, and ends the request then. What fails earlier rejects. */
export const untilStored = async ({ listen, id, request, isStored }: Stored): Promise<void> => {
  const connection = new AbortController()
  const answer = request({ signal: connection.signal })
  if (!id) return void (await answer)
  const told = Promise.withResolvers<void>()
  const stop = listen(({ details }) => {
    if (tellsOf(details) === messageIDOf(id)) told.resolve()
    if (details.type === "server.connected")
      isStored().then(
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
