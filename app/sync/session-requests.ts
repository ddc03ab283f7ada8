// What a conversation waits for may have been asked by one of its sub-agents.

interface Related {
  readonly id: string
  readonly parentID?: string | undefined
}

/** The first included request of the session itself, else of its descendants, the nearest generation first. */
export const sessionTreeRequest = <Request>(
  sessions: ReadonlyArray<Related>,
  requests: Readonly<Record<string, ReadonlyArray<Request> | undefined>>,
  sessionID: string | undefined,
  include: (request: Request) => boolean = () => true,
): Request | undefined => {
  if (!sessionID) return undefined
  const children = Map.groupBy(sessions, ({ parentID }) => parentID)
  // a set is walked on while it grows, and takes nobody twice
  const tree = new Set([sessionID])
  for (const id of tree) {
    const found = requests[id]?.find(include)
    if (found) return found
    for (const child of children.get(id) ?? []) tree.add(child.id)
  }
  return undefined
}

export { sessionTreeRequest as sessionPermissionRequest, sessionTreeRequest as sessionQuestionRequest }
