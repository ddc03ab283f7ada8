// One server for each folder, for the previews of all windows. A browser keeps what a page has stored by its port: so each
// folder has one of its own, also after a restart.
import { isRecord } from "../../../contract/record.ts"
import { settings } from "../../settings.ts"
import type { Store } from "../stores.ts"
import { createPreviewServer, type FindPort, type PreviewServer } from "./server.ts"

interface Running {
  readonly server: Promise<PreviewServer>
  /** Of each tab, to be told of a file that has changed. */
  readonly users: Set<() => void>
}

export const createPreviewServers = (store: Store) => {
  const running = new Map<string, Running>()
  const ports = createPorts(store)
  /** Until the last of those who have asked for it calls `stop`. */
  return async (directory: string, onChange: () => void): Promise<PreviewServer> => {
    const tellAll = () => users.forEach((tell) => tell())
    const users = running.get(directory)?.users ?? new Set<() => void>()
    const entry = running.get(directory) ?? { users, server: createPreviewServer(directory, tellAll, ports) }
    running.set(directory, entry)
    const tell = () => onChange()
    users.add(tell)
    const stop = () => {
      users.delete(tell)
      if (users.size || running.get(directory) !== entry) return
      running.delete(directory)
      entry.server.then(
        (server) => server.stop(),
        () => {},
      )
    }
    try {
      return { ...(await entry.server), stop }
    } catch (error) {
      stop()
      throw error
    }
  }
}

const createPorts = (store: Store): FindPort => {
  let loading: Promise<Record<string, unknown>> | undefined
  const load = async () => {
    const stored = await store.get("ports")
    return isRecord(stored) ? { ...stored } : {}
  }
  return async (folder, listen) => {
    const known = await (loading ??= load())
    const own = known[folder]
    if (typeof own === "number" && (await listen(own))) return
    const { first, end } = settings.previewPorts
    for (let tries = 0; tries < settings.previewPortTries; tries++) {
      const port = first + Math.floor(Math.random() * (end - first))
      if (Object.values(known).includes(port) || !(await listen(port))) continue
      // where its own port is taken, this one serves for this time
      if (own === undefined) {
        known[folder] = port
        store.set("ports", known).catch(() => {}) // it serves all the same
      }
      return
    }
    throw new Error("There is no free port for a preview")
  }
}
