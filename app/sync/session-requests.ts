// What a conversation waits for may have been asked by one of its sub-agents.

interface Related {
  readonly id: string
  readonly parentID?: string | undefined
}

/** The included requests of the session itself, then of its descendants, the nearest generation first. */
export function* sessionTreeRequests<Request>(
  sessions: ReadonlyArray<Related>,
  requests: Readonly<Record<string, ReadonlyArray<Request> | undefined>>,
  sessionID: string | undefined,
  include: (request: Request) => boolean = () => true,
): Generator<Request, undefined> {
  if (!sessionID) return
  const children = Map.groupBy(sessions, ({ parentID }) => parentID)
  // a set is walked on while it grows, and takes nobody twice
  const tree = new Set([sessionID])
  for (const id of tree) {
    yield* requests[id]?.filter(include) ?? []
    for (const child of children.get(id) ?? []) tree.add(child.id)
  }
}

export const sessionTreeRequest = <Request>(
  ...args: Parameters<typeof sessionTreeRequests<Request>>
): Request | undefined => sessionTreeRequests(...args).next().value

export { sessionTreeRequest as sessionPermissionRequest, sessionTreeRequest as sessionQuestionRequest }
