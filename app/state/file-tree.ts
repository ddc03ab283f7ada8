// A directory's tree, listed folder by folder as it is unfolded.
import { batch, onCleanup, untrack } from "solid-js"
import { createStore, produce, reconcile, unwrap } from "solid-js/store"
import type { FileNode } from "../../contract/file.ts"
import { createSharedReads } from "./shared-reads.ts"

export interface DirectoryState {
  expanded: boolean
  loaded?: boolean
  loading?: boolean
  error?: string | undefined
  /** In the order of the listing. */
  children?: string[]
}

interface FileTreeOptions {
  normalizeDir(path: string): string
  list(path: string): Promise<ReadonlyArray<FileNode>>
  /** Says that a listing has failed, and gives the message. */
  onError(error: unknown): string
}

/** Lives as long as the calling owner. The root is the empty path; no path in it ends with a separator. */
export const createFileTreeStore = (options: FileTreeOptions) => {
  const { normalizeDir } = options
  // with "/" before each key: a file may be called "constructor"
  const [tree, setTree] = createStore({
    node: {} as Record<string, FileNode | undefined>,
    dir: { "/": { expanded: true } } as Record<string, DirectoryState | undefined>,
  })
  let isDisposed = false
  onCleanup(() => (isDisposed = true))

  const change = (path: string, fields: Partial<DirectoryState>) =>
    setTree("dir", `/${path}`, (known) => (known ? fields : { expanded: false, ...fields }))

  const remove = (path: string) =>
    setTree(
      produce(({ node, dir }) => {
        for (const records of [node, dir])
          for (const key of Object.keys(records)) if (`${key}/`.startsWith(`/${path}/`)) delete records[key]
      }),
    )

  const store = (path: string, listed: ReadonlyArray<FileNode>) => {
    const nodes = listed.map((node) => ({ ...node, path: normalizeDir(node.path) }))
    const children = new Set(nodes.map((node) => node.path))
    batch(() => {
      for (const known of unwrap(tree).dir[`/${path}`]?.children ?? []) if (!children.has(known)) remove(known)
      for (const node of nodes) setTree("node", `/${node.path}`, reconcile(node))
      change(path, { loaded: true, loading: false, children: [...children] })
    })
  }

  const read = createSharedReads(async (path) => {
    change(path, { loading: true, error: undefined })
    try {
      const listed = await options.list(path)
      if (!isDisposed) store(path, listed)
    } catch (error) {
      if (!isDisposed) change(path, { loading: false, error: options.onError(error) })
    }
  })

  const state = (path: string): Readonly<DirectoryState> | undefined => tree.dir[`/${normalizeDir(path)}`]
  /** Resolves also after a failure. */
  const list = (path: string, { force = false } = {}): Promise<void> =>
    untrack(() => (state(path)?.loaded && !force ? Promise.resolve() : read(normalizeDir(path), force)))
  const expand = (path: string, behaviour: { list?: boolean } = {}) => {
    change(normalizeDir(path), { expanded: true })
    if (behaviour.list !== false) void list(path)
  }
  const collapse = (path: string) => change(normalizeDir(path), { expanded: false })

  return {
    list,
    refresh: (path: string) => list(path, { force: true }),
    state,
    node: (path: string): FileNode | undefined => tree.node[`/${normalizeDir(path)}`],
    children: (path: string): FileNode[] =>
      (state(path)?.children ?? []).flatMap((child) => tree.node[`/${child}`] ?? []),
    expand,
    collapse,
    toggle: (path: string) => (untrack(() => state(path)?.expanded) ? collapse(path) : expand(path)),
  }
}
export type FileTreeStore = ReturnType<typeof createFileTreeStore>
