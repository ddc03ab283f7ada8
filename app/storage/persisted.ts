import { batch, createSignal, getOwner, onCleanup } from "solid-js"
import { reconcile, unwrap, type SetStoreFunction, type Store } from "solid-js/store"
import { mergeStored } from "../../contract/merge.ts"
import { isRecord } from "../../contract/record.ts"
import { usePlatform, type Platform } from "../platform/platform.ts"
import { resolveTarget, type PersistTarget } from "./keys.ts"
import { localStoreDirect, localStoreWithPrefix } from "./local.ts"
import { savingFailed, savingWorks } from "./saving.ts"
import { settings } from "./settings.ts"

/** Local storage answers at once, the shell later. */
type Late<T> = T | Promise<T>

/** True once the stored value is in place, or can't be read. */
export interface Ready {
  (): boolean
  /** Settles then and never fails; absent when there was nothing to wait for. */
  promise?: Promise<unknown>
  /** True while the stored value can't be read, and the defaults stand in for it. */
  unread?: () => boolean
}

/** The `live` records of this page. */
const followers = new Set<{ id: string; identity: string; hear(): void }>()
/** One to speak and one to hear: a channel doesn't hear itself, and this page may have the record twice. */
let channels: { out: BroadcastChannel; in: BroadcastChannel } | undefined

const follow = (follower: { id: string; identity: string; hear(): void }) => {
  if (!channels) {
    channels = { out: new BroadcastChannel("stored"), in: new BroadcastChannel("stored") }
    channels.in.addEventListener("message", ({ data: { identity, from } }) => {
      for (const other of followers) if (other.identity === identity && other.id !== from) other.hear()
    })
    // a window that was closed right after its last change couldn't tell of it
    window.addEventListener("focus", () => followers.forEach(({ hear }) => hear()))
  }
  followers.add(follower)
  if (getOwner()) onCleanup(() => followers.delete(follower))
}

/** For a record that windows must agree on before one of them acts. */
interface Exchange {
  /** Writes the changes now. Settles when that is over, also after a failure. */
  flush(): Promise<void>
  /** Takes up what others have written since. */
  refresh(): Promise<void>
}

/**
 * Keeps a store's content. The store shows its defaults at once and the stored value as soon as that is read; what is
 * changed through the returned setter in between is a change of the stored value. Other windows, and other stores of
 * this one, may hold the same record: each writes only its own changes, unless the target is `whole`.
 */
export const persisted = <T extends object>(
  target: PersistTarget | string,
  [state, setStore]: [Store<T>, SetStoreFunction<T>],
  platform: Platform = usePlatform(),
): [state: Store<T>, setState: SetStoreFunction<T>, init: Late<string | null>, ready: Ready, exchange: Exchange] => {
  const [isReady, setReady] = createSignal(false)
  const [unread, setUnread] = createSignal(false)
  const content = {
    read: () => JSON.stringify(unwrap(state)),
    // by identity: elements without an id would turn into one another
    write: (value: object) => setStore(reconcile(withKnown(unwrap(state), value) as T, { key: null })),
  }
  const record = openRecord(
    resolveTarget(typeof target === "string" ? { key: target } : target, platform),
    platform,
    content,
    (isRead) => {
      setUnread(!isRead)
      setReady(true)
    },
  )
  const setState = (...change: unknown[]) => {
    ;(setStore as (...change: unknown[]) => void)(...change)
    record.changed()
  }
  const { init } = record
  const ready: Ready = () => isReady()
  ready.unread = unread
  if (init instanceof Promise) ready.promise = init
  return [state, setState as SetStoreFunction<T>, init, ready, record.exchange]
}

/** Elements of a list that were there before stay the same objects: what is drawn for them goes on. */
const withKnown = (known: object, value: object): object => {
  if (!Array.isArray(known) || !Array.isArray(value)) return value
  const elements = new Map(known.map((element) => [JSON.stringify(element), element]))
  return value.map((element) => elements.get(JSON.stringify(element)) ?? element)
}

/**
 * Removes a record from everywhere it may lie, also one that a store is about to write. With `mayGo` only where what is
 * stored passes.
 */
export const removePersisted = (
  target: PersistTarget,
  platform: Platform = usePlatform(),
  mayGo?: (stored: unknown) => boolean,
): void => {
  const { current, files } = placesOf(target, platform)
  for (const place of [current, ...files]) {
    const remove = () => {
      for (const record of unsaved) if (record.identity === place.identity) record.cancel()
      return place.remove()
    }
    const look = () => after(place.get(), (raw) => (raw !== null && mayGo?.(parse(raw)) ? remove() : undefined))
    void quietly(mayGo ? look : remove)
  }
}

interface Place {
  identity: string
  get(): Late<string | null>
  set(text: string, base?: string): Late<void>
  remove(): Late<void>
}

/** Where a record lies, and the older files and older keys from which it moves there. */
const placesOf = (target: PersistTarget, platform: Platform) => {
  const place = (
    kind: string,
    key: string,
    store: {
      getItem(key: string): Late<string | null>
      setItem(key: string, text: string, base?: string): Late<void>
      removeItem(key: string): Late<void>
    },
  ): Place => ({
    identity: `${kind}\0${key}`,
    get: () => store.getItem(key),
    set: (text, base) => store.setItem(key, text, base),
    remove: () => store.removeItem(key),
  })
  const inFile = (file: string | undefined, key: string) => {
    const web = () => (file === undefined ? localStoreDirect() : localStoreWithPrefix(file))
    return place(`file ${file}`, key, platform.storage?.(file) ?? web())
  }
  const home = inFile(target.storage, target.key)
  const older = (target.legacyStorageNames ?? []).map((name) => inFile(name, target.key))
  const keys = (target.legacy ?? []).map((key) => inFile(undefined, key))
  if (!target.draft || !platform.draftStore) return { current: home, files: older, keys }
  const { draftStore } = platform
  const inDrafts = (file = "default") => place("draft", `${file}:${target.key}`, draftStore)
  const moved = (target.legacyStorageNames ?? []).map((name) => inDrafts(name))
  return { current: inDrafts(target.storage), files: [...moved, home, ...older], keys }
}

const after = <A, B>(value: Late<A>, step: (value: A) => Late<B>): Late<B> =>
  value instanceof Promise ? value.then(step) : step(value)

const quietly = (action: () => Late<void>): Late<void> => {
  const done = action()
  return done instanceof Promise ? done.catch(() => {}) : done
}

const parse = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** A stored value in the shape of the defaults: what it lacks, or holds in another kind, is theirs. */
export const merge = (defaults: unknown, value: unknown): unknown => {
  if (value === undefined) return defaults
  if (defaults === undefined || defaults === null) return value
  if (kindOf(value) !== kindOf(defaults)) return defaults
  if (!isRecord(defaults) || !isRecord(value)) return value
  const members = new Map<string, unknown>(Object.entries(defaults))
  for (const [name, member] of Object.entries(value)) members.set(name, merge(members.get(name), member))
  return Object.fromEntries(members)
}

const kindOf = (value: unknown) => {
  if (value === null) return "nothing"
  return Array.isArray(value) ? "list" : typeof value
}

/** The records of this page that are being read or hold changes which the store doesn't have yet. */
const unsaved = new Set<{ identity: string; leave(): void; cancel(): void }>()
let watching = false

const watchHide = () => {
  if (watching || typeof window === "undefined") return
  watching = true
  const leave = () => unsaved.forEach((record) => record.leave())
  // a browser may cut the page off from the shell before "pagehide"
  window.addEventListener("beforeunload", leave)
  window.addEventListener("pagehide", leave)
  window.addEventListener("blur", leave) // who goes to another window goes on there with what he has just written
  document.addEventListener("visibilitychange", () => document.visibilityState === "hidden" && leave())
}

const openRecord = (
  target: PersistTarget,
  platform: Platform,
  content: { read(): string; write(value: object): void },
  onReady: (isRead: boolean) => void,
) => {
  const { current, files, keys } = placesOf(target, platform)
  const id = crypto.randomUUID()
  const defaults = content.read()
  /** What the store holds as far as this record knows: the next changes begin there. */
  let base = defaults
  let loaded = false
  /** It is known what the record's own place holds. */
  let answered = false
  /** Changed since the last write began. */
  let dirty = false
  /** Since the window has the focus, what was changed here has been stored. */
  let isWriting = false
  /** Changed before the stored value was there. */
  let early = false
  /** The text on its way to the store. */
  let sent: string | undefined
  /** Settles when that write is over. */
  let writing: Promise<void> | undefined
  /** The same for a write that takes up first what others have written. */
  let joining: Promise<void> | undefined
  let removals = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let burst: number | undefined
  let lastChange = -Infinity

  type Found = { value: unknown; base: string } | undefined

  const find = ([place, ...others]: Place[]): Late<Found> =>
    place &&
    after(place.get(), (raw): Late<Found> => {
      answered = true
      if (raw === null) return find(others)
      const stored = parse(raw)
      if (stored === undefined)
        return after(quietly(place.remove), () => (place === current ? undefined : find(others)))
      const value = merge(JSON.parse(defaults), target.migrate ? target.migrate(stored) : stored)
      return place === current ? { value, base: raw } : move(place, JSON.stringify(value))
    })

  /** Reads again what it has moved: the draft store gives images their address. */
  const move = (from: Place, text: string): Late<Found> => {
    const found = (raw: string | null) => ({ value: parse(raw ?? text), base: raw ?? text })
    const moved = after(current.set(text, text), () => after(quietly(from.remove), () => after(current.get(), found)))
    return moved instanceof Promise ? moved.catch(() => found(null)) : moved
  }

  /** Answers the text that was stored. */
  const load = (): Late<string | null> => {
    const started = removals
    const known = base
    const finish = (found: Found): Late<string | null> => {
      if (base !== known) return load() // what was read lacks a write of our own
      loaded = true
      batch(() => {
        if (found && started === removals) apply(found, early, base)
        onReady(true)
      })
      dirty ||= content.read() !== base
      save()
      return found?.base ?? null
    }
    const fail = (error: unknown) => {
      console.error(`Reading ${target.key} failed`, error)
      onReady(false)
      if (dirty) savingFailed(record)
      setTimeout(load, settings.STORAGE_RETRY_MS)
      return null
    }
    try {
      const found = find([current, ...files, ...keys])
      return found instanceof Promise ? found.then(finish, fail) : finish(found)
    } catch (error) {
      return fail(error)
    }
  }

  /** Brings in what is stored. Where this record was `changed` since it was `known`, that stays as well. */
  const apply = (found: { value: unknown; base: string }, changed: boolean, known: string) => {
    base = found.base
    if (changed && target.whole && !target.join) return
    const both = () =>
      target.join
        ? target.join(found.value, JSON.parse(content.read()), JSON.parse(known), isWriting)
        : JSON.parse(mergeStored(JSON.stringify(found.value), known, content.read()))
    const value = changed || (target.join && isWriting) ? both() : found.value
    if (typeof value === "object" && value !== null) content.write(value)
  }

  const save = (): void => {
    clearTimeout(timer)
    timer = burst = undefined
    if (sent !== undefined || !(loaded || (target.whole && answered))) return // comes back here when that is over
    if (dirty) return target.join ? sendJoined() : send()
    unsaved.delete(record)
    savingWorks(record)
  }

  const send = (): void => {
    const text = content.read()
    const from = sent ?? base
    const started = removals
    dirty = false
    if (text === from) return save()
    sent = text
    const settle = (kept: boolean) => {
      if (sent === text) sent = undefined
      // after a failure `base` stays behind, so that the next write brings the failed changes along
      if (kept) base = from === base || target.whole ? text : mergeStored(base, from, text)
      if (kept) isWriting = document.hasFocus()
      if (kept && target.live) channels?.out.postMessage({ identity: record.identity, from: id })
      if (!kept && started === removals) {
        dirty = true
        savingFailed(record)
        timer ??= setTimeout(save, settings.STORAGE_RETRY_MS)
      }
      if (!timer) save()
    }
    const done = current.set(text, target.whole ? undefined : from)
    if (!(done instanceof Promise)) return settle(true)
    writing = done.then(
      () => settle(true),
      () => settle(false),
    )
  }

  /** Takes up what others have written since. */
  const take = async (): Promise<void> => {
    const known = base
    const found = await find([current])
    if (base !== known || sent !== undefined) return take() // what was read may lack a write of our own
    if (found && found.base !== known) batch(() => apply(found, dirty || !target.whole, known))
  }
  /** One window at a time: what two write at the same moment would replace one another. */
  const sendJoined = () => {
    const write = async () => {
      await take().catch(() => {}) // the write fails as well, and is tried again
      send()
      await writing
    }
    // only a secure page has locks
    joining ??= Promise.resolve(navigator.locks?.request(`stored ${current.identity}`, write) ?? write()).finally(
      () => {
        joining = undefined
        if (!timer) save()
      },
    )
  }

  const record = {
    identity: current.identity,
    changed() {
      early ||= !loaded
      dirty = true
      unsaved.add(record)
      const now = Date.now()
      const quiet = burst === undefined && now - lastChange >= settings.BURST_MS
      lastChange = now
      // not at once: all changes of one turn are one write, and the shell's can wait until the page has drawn them
      if (!(init instanceof Promise)) return queueMicrotask(save)
      if (quiet) return void setTimeout(save)
      burst ??= now
      clearTimeout(timer)
      timer = setTimeout(save, Math.max(0, Math.min(settings.BURST_MS, burst + settings.BURST_MAX_MS - now)))
    },
    /** The page may end with this turn. */
    leave() {
      isWriting = false
      // an unread record may still lie in an older place, which a write to the current one would hide
      if (dirty && (loaded || (target.whole && answered) || !(files.length || keys.length))) send()
    },
    cancel() {
      clearTimeout(timer)
      timer = burst = undefined
      removals++
      dirty = early = false
      base = content.read()
    },
  }
  // a store that is gone may still hold what it was about to write
  for (const other of unsaved) if (other.identity === record.identity) other.leave()
  unsaved.add(record)
  watchHide()
  const init = load()

  const flush = async () => {
    await init
    await (joining ?? writing)
    save()
    await (joining ?? writing)
  }
  const refresh = async (): Promise<void> => {
    // a `whole` record would replace what is to be read
    await (target.whole ? (writing ?? init) : flush())
    return take()
  }
  if (target.live) follow({ id, identity: record.identity, hear: () => void refresh().catch(() => {}) })
  return { changed: record.changed, init, exchange: { flush, refresh } }
}
