// Where the user was in each file, for each session.
import { createEffect, createRoot, getOwner, on, onCleanup, untrack } from "solid-js"
import { createStore, unwrap } from "solid-js/store"
import { Persist, type ServerScope } from "../../storage/keys.ts"
import { persisted } from "../../storage/persisted.ts"
import { decodeSessionKey, sessionKey, type SelectedLineRange } from "../prompt/comments.ts"
import { createScopedCache } from "../scoped-cache.ts"
import { MAX_FILE_VIEW_SESSIONS, MAX_VIEW_FILES } from "../settings.ts"

interface FileView {
  scrollTop?: number
  scrollLeft?: number
  selectedLines?: SelectedLineRange | null
}

/** The same lines, from the top down. */
export const normalizeSelectedLines = (range: SelectedLineRange): SelectedLineRange => {
  if (range.start <= range.end) return { ...range }
  const side = range.endSide ?? range.side
  const endSide = range.side === side ? undefined : range.side
  return { start: range.end, end: range.start, ...(side && { side }), ...(endSide && { endSide }) }
}

const isSameRange = (a: SelectedLineRange | null | undefined, b: SelectedLineRange | null) =>
  a && b ? a.start === b.start && a.end === b.end && a.side === b.side && a.endSide === b.endSide : !a && !b

export const createViewSession = (scope: ServerScope, directory: string, sessionID: string | undefined) => {
  const legacy = `${directory}/file${sessionID ? `/${sessionID}` : ""}.v1`
  const [view, setView, , ready] = persisted(
    Persist.serverScoped(scope, directory, sessionID, "file-view", [legacy]),
    createStore<{ file: Record<string, FileView | undefined> }>({ file: {} }),
  )
  const prune = (keep?: string) => {
    const paths = Object.keys(unwrap(view).file)
    const excess = Math.max(0, paths.length - MAX_VIEW_FILES)
    for (const path of paths.filter((path) => path !== keep).slice(0, excess)) setView("file", path, undefined)
  }
  const change = (path: string, fields: FileView) => {
    setView("file", path, fields)
    prune(path)
  }
  createEffect(on(ready, (isReady) => isReady && prune()))

  const selectedLines = (path: string) => view.file[path]?.selectedLines
  return {
    ready,
    scrollTop: (path: string) => view.file[path]?.scrollTop,
    scrollLeft: (path: string) => view.file[path]?.scrollLeft,
    selectedLines,
    setScrollTop: (path: string, scrollTop: number) => change(path, { scrollTop }),
    setScrollLeft: (path: string, scrollLeft: number) => change(path, { scrollLeft }),
    setSelectedLines(path: string, range: SelectedLineRange | null | undefined) {
      const next = range ? normalizeSelectedLines(range) : null
      if (!untrack(() => isSameRange(selectedLines(path), next))) change(path, { selectedLines: next })
    },
  }
}

/** The records of the sessions used last stay open, for as long as the calling owner lives. */
export const createFileViewCache = (scope: ServerScope) => {
  const owner = getOwner()
  const open = (key: string) =>
    createRoot((release) => {
      const { dir, id } = decodeSessionKey(key)
      return { view: createViewSession(scope, dir, id), release }
    }, owner)
  const cache = createScopedCache(open, { maxEntries: MAX_FILE_VIEW_SESSIONS, dispose: ({ release }) => release() })
  onCleanup(cache.clear)
  return { load: (directory: string, sessionID?: string) => cache.get(sessionKey(directory, sessionID)).view }
}
