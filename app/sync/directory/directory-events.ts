// What an event changes in the stores of a directory and of a server. Conversations live in the session cache.
import { batch } from "solid-js"
import { reconcile, unwrap } from "solid-js/store"
import type { Project } from "../../../contract/project.ts"
import type { Session } from "../../../contract/session.ts"
import type { PageEvent } from "../../client/event.ts"
import type { DirectoryStore, SetDirectoryStore } from "./directory-store.ts"
import { Binary, idOf } from "../ordered.ts"
import { trimSessions } from "./trim.ts"

interface DirectoryEventInput {
  readonly event: PageEvent
  readonly directory: string
  readonly store: DirectoryStore
  readonly setStore: SetDirectoryStore
  /** Asks for the directory to be loaded again. */
  readonly push: () => void
  /** How many sessions without a parent the last load kept. */
  readonly retainedLimit?: number
  /** By session: the answers that it waits for. */
  readonly waiting: () => Readonly<Record<string, ReadonlyArray<unknown>>>
  readonly keepVcs?: (vcs: DirectoryStore["vcs"]) => void
  readonly loadLsp: () => void
  readonly loadReferences: () => void
}

export const applyDirectoryEvent = (input: DirectoryEventInput): void => {
  const { event, directory, store, setStore } = input
  const { type, properties } = event
  const find = (id: string) => Binary.search(store.session, id, idOf)
  const change = (id: string, changes: (session: Session) => object) => {
    const { found, index } = find(id)
    if (found) setStore("session", index, (session) => changes(session) as Partial<Session>)
  }
  const count = (by: 1 | -1) => setStore("sessionTotal", (total) => Math.max(0, total + by))
  /** Gives what the list had. */
  const remove = (id: string) => {
    const { found, index } = find(id)
    if (!found) return undefined
    const session = store.session[index]!
    setStore("session", (list) => list.toSpliced(index, 1))
    return session
  }
  const insert = (info: Session) => {
    const limit = Math.max(store.limit, input.retainedLimit ?? 0)
    const next = trimSessions([...store.session, info], { limit, waiting: input.waiting() })
    setStore("session", reconcile(next, { key: "id" }))
  }

  switch (type) {
    case "server.instance.disposed":
      return input.push()
    case "session.created":
    case "session.updated": {
      const info: Session = structuredClone(properties.info)
      const { found, index } = find(info.id)
      if (type === "session.updated" && info.time.archived) {
        if (remove(info.id) && !info.parentID) count(-1)
        return
      }
      if (found) return setStore("session", index, reconcile(info))
      insert(info)
      if (type === "session.created" && !info.parentID) count(1)
      return
    }
    case "session.deleted": {
      const id: string | undefined = properties.info?.id ?? properties.sessionID
      if (!id) return
      const removed = remove(id)
      if (!(properties.info ?? removed)?.parentID) count(-1)
      return
    }
    case "session.renamed":
      return change(properties.sessionID, ({ time }) => ({
        title: properties.title,
        time: { ...time, updated: Date.now() },
      }))
    case "session.usage.updated":
      return change(properties.sessionID, () => ({ cost: properties.cost, tokens: properties.tokens }))
    case "session.moved": {
      const { sessionID, projectID, location, subpath } = properties
      if (location.directory !== directory) {
        const removed = remove(sessionID)
        if (removed && !removed.parentID) count(-1)
        return
      }
      return change(sessionID, (session) => ({
        projectID: projectID ?? session.projectID,
        workspaceID: location.workspaceID,
        directory: location.directory,
        path: subpath,
        time: { ...session.time, updated: Date.now() },
      }))
    }
    case "vcs.branch.updated": {
      if (store.vcs?.branch === properties.branch) return
      const vcs = { ...store.vcs, branch: properties.branch }
      setStore("vcs", vcs)
      return input.keepVcs?.(vcs)
    }
    case "session.error":
      // a plug-in couldn't be loaded
      return properties.sessionID ? undefined : input.push()
    case "lsp.updated":
      return input.loadLsp()
    case "reference.updated":
      return input.loadReferences()
  }
}

/** Puts a session into the list, in the order of the ids, or in place of what the list has of it. */
export const mergeSession = (store: DirectoryStore, setStore: SetDirectoryStore, info: Session): void => {
  const { found, index } = Binary.search(store.session, info.id, idOf)
  const copy = structuredClone(unwrap(info))
  if (found) setStore("session", index, reconcile(copy))
  else setStore("session", (list) => list.toSpliced(index, 0, copy))
}

interface GlobalEventInput {
  readonly event: PageEvent
  readonly project: ReadonlyArray<Project>
  readonly setGlobalProject: (change: (projects: Project[]) => Project[]) => void
  readonly refresh: () => void
}

export const applyGlobalEvent = ({ event, project, setGlobalProject, refresh }: GlobalEventInput): void => {
  if (event.type === "global.disposed" || event.type === "server.connected") return refresh()
  if (event.type !== "project.updated") return
  const info: Project = event.properties
  const { found, index } = Binary.search(project, info.id, idOf)
  batch(() =>
    setGlobalProject((projects) =>
      found ? projects.with(index, { ...projects[index]!, ...info }) : projects.toSpliced(index, 0, info),
    ),
  )
}
