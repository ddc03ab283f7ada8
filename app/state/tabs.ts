import { useLocation, useNavigate } from "@solidjs/router"
import { createEffect, createMemo, getOwner, onCleanup, startTransition, untrack } from "solid-js"
import { createStore, produce, unwrap } from "solid-js/store"
import { isPromptEmpty } from "../../contract/empty-prompt.ts"
import { uuid } from "../../contract/encode.ts"
import { ServerConnection } from "../client/connection.ts"
import { useServer } from "../client/server.ts"
import { usePlatform } from "../platform/platform.ts"
import { draftPersistedKeys, Persist, ServerScope } from "../storage/keys.ts"
import { persisted, removePersisted } from "../storage/persisted.ts"
import { createSimpleContext } from "../ui/context.tsx"
import { createClosedTabs } from "./closed-tabs.ts"
import { createPromptSession, type PromptSession } from "./prompt-session.ts"
import type { PromptModel, PromptStart, SkillSelection } from "./prompt-state.ts"
import { DOUBLE_CLICK_MS, MAX_PROMPT_SESSIONS } from "./settings.ts"
import {
  legacySessionHref,
  legacySessionServer,
  migrateTabs,
  nextTabAfterClose,
  pushClosedTab,
  removeClosedTabs,
  sessionHref,
  shownRoute,
  tabHref,
  tabKey,
  takeClosedTab,
  type DraftTab,
  type SessionTab,
  type Tab,
} from "./tab-list.ts"
import { createTabMemory } from "./tab-memory.ts"
import { beginWith, endTypeAhead, typeAhead, withFocus } from "./type-ahead.ts"
import { useWslServers } from "./wsl-servers.ts"

/** What the tabs need to know of the window around them. */
interface TabsWindow {
  /** Keys of the listed servers. */
  readonly servers: () => ReadonlyArray<string>
  /** Whether a server that isn't listed may come back: its tabs are kept, but not shown. */
  readonly isAway: (server: string) => boolean
  readonly active: () => string
  readonly scopeOf: (server: string) => ServerScope
  readonly location: { readonly pathname: string; readonly search: string }
  readonly navigate: (href: string, options?: { replace?: boolean }) => void
}

type DraftFields = Omit<DraftTab, "type" | "draftID">
type SessionFields = Omit<SessionTab, "type">

/** The open tabs of a window, what was closed, and what is kept for each tab. */
export const createTabs = (window: TabsWindow) => {
  const platform = usePlatform()
  const memory = createTabMemory(getOwner())
  onCleanup(memory.dispose)
  const fallback = untrack(window.active)
  const [list, setList, , ready] = persisted(
    // live: the shell adds the drafts of a window that was closed
    { ...Persist.window("tabs"), live: true, migrate: (value) => migrateTabs(value, fallback) },
    createStore<Tab[]>([]),
  )
  const [recent, setRecent, , recentReady] = persisted(Persist.window("tabs.recent"), createStore<{ key?: string }>({}))
  const [info, setInfo] = persisted(
    Persist.window("tabs.info"),
    createStore<Record<string, { title: string; directory: string }>>({}),
  )

  const isListed = (server: string) => window.servers().includes(server)
  /** The tabs that are shown. Those of a server that is away keep their places between them. */
  const shown = createMemo(() => list.filter(({ server }) => isListed(server)))
  const isKnown = (server: string) => isListed(server) || window.isAway(server)
  const closed = createClosedTabs(isKnown)
  /** Until a slow page is drawn, the store still shows the list before that change. Others must begin with the newest. */
  const newest = (): ReadonlyArray<Tab> => unwrap(list)
  const changeTabs = (change: (tabs: ReadonlyArray<Tab>) => ReadonlyArray<Tab>) =>
    setList(produce((tabs) => void tabs.splice(0, tabs.length, ...change([...newest()]))))
  const makeRecent = (tab: Tab | undefined) => setRecent("key", tab && tabKey(tab))

  const show = (tab: Tab) =>
    startTransition(() => {
      makeRecent(tab)
      window.navigate(tabHref(tab))
    })
  /** The tab's prompt, when its page is there. */
  const shownPrompt = async (tab: Tab, shown?: Promise<unknown>) => {
    const prompt = await memory.made<PromptSession>(tabKey(tab), "prompt")
    await Promise.all([shown, prompt.ready.promise])
    return prompt
  }
  const select = (tab: Tab) => void typeAhead(shownPrompt(tab, show(tab)).then(withFocus))
  untrack(() => {
    const route = shownRoute(window.location)
    if (route.type === "session") beginWith(shownPrompt({ server: window.active(), ...route }))
    if (route.type === "draft") beginWith(shownPrompt({ ...route, server: "", directory: "" }))
  })
  // also where a draft or a session that has gone was to be shown
  createEffect(() => shownRoute(window.location).type === "home" && endTypeAhead())

  const forget = (tabs: ReadonlyArray<Tab>) => {
    for (const tab of tabs) {
      memory.remove(tabKey(tab))
      setInfo(produce((info) => void delete info[tabKey(tab)]))
      if (tab.type === "draft") removeDraftRecords(tab.draftID)
    }
  }
  const removeDraftRecords = (draftID: string) => {
    for (const key of draftPersistedKeys()) {
      const target = Persist.draft(draftID, key)
      removePersisted(key === "prompt" ? Persist.prompt(target) : target, platform)
    }
  }

  const removeTab = async (index: number) => {
    const tab = shown()[index]
    if (!tab) return
    const key = tabKey(tab)
    await startTransition(() => {
      const active = key === recent.key && window.location.pathname !== "/"
      const place = shown().findIndex((other) => tabKey(other) === key)
      const next = nextTabAfterClose(shown(), place, active)
      changeTabs((tabs) => tabs.filter((other) => tabKey(other) !== key))
      if (next === null) {
        makeRecent(undefined)
        window.navigate("/")
      } else if (next) select(next)
    })
    forget([tab]) // not before: the page of the tab may have been in use until now
  }

  const findTab = (tab: Tab) => newest().find((other) => tabKey(other) === tabKey(tab))
  const findDraft = (draftID: string | undefined) =>
    shown().find((tab): tab is DraftTab => tab.type === "draft" && tab.draftID === draftID)

  // Sessions without a tab, such as one that an older address shows, have their prompts here too, the last used ones.
  const loose: string[] = []
  const touch = (tab: Tab) => {
    const key = tabKey(tab)
    if (loose.includes(key)) loose.splice(loose.indexOf(key), 1)
    if (findTab(tab)) return
    loose.push(key)
    if (loose.length <= MAX_PROMPT_SESSIONS) return
    const last = loose.shift()!
    if (!newest().some((other) => tabKey(other) === last)) memory.remove(last)
  }

  const draftPrompt = (tab: DraftTab, start?: PromptStart) =>
    memory.ensure(tabKey(tab), "prompt", () =>
      createPromptSession(window.scopeOf(tab.server), { draftID: tab.draftID }, start, platform),
    )
  /** One in which nobody has written anything serves for the next new session. */
  const findSpare = () =>
    newest().findLast((tab): tab is DraftTab => {
      if (tab.type !== "draft" || !isListed(tab.server)) return false
      const prompt = memory.get<PromptSession>(tabKey(tab), "prompt")
      // one that can't be read for now only seems to be empty
      return prompt !== undefined && prompt.ready() && !prompt.ready.unread?.() && isPromptEmpty(prompt.store[0])
    })
  // a draft is named after what is written in it: of the others nobody knows before their prompts are read
  createEffect(() => {
    if (!ready()) return
    untrack(() => {
      for (const tab of shown()) if (tab.type === "draft" && !info[tabKey(tab)]?.title) draftPrompt(tab)
    })
  })

  /** The last new draft: the second half of a double click asks for the same. */
  let made: { wanted: string; time: number; tab: DraftTab } | undefined

  /** Tabs whose server left the list. Only when the user has removed it, their drafts go too. */
  const dropped: Tab[] = []
  createEffect(() => {
    if (!ready() || !recentReady()) return
    const gone = list.filter(({ server }) => !isKnown(server))
    const keys = new Set(list.filter(({ server }) => isKnown(server)).map(tabKey))
    untrack(() => {
      if (gone.length) changeTabs((tabs) => tabs.filter(({ server }) => isKnown(server)))
      dropped.push(...gone)
      for (const tab of gone) memory.remove(tabKey(tab))
    })
    if (recent.key && !keys.has(recent.key)) makeRecent(undefined)
    const stale = Object.keys(info).filter((key) => !keys.has(key))
    if (stale.length) setInfo(produce((info) => stale.forEach((key) => delete info[key])))
  })

  const tabs = {
    get store(): ReadonlyArray<Tab> {
      return shown()
    },
    info,
    ready,
    recentReady,
    recent: () => recent.key,

    /** The open tab of the session, or a new one at the right end. */
    addSessionTab(fields: SessionFields): SessionTab {
      const tab: SessionTab = { type: "session", server: fields.server, sessionId: fields.sessionId }
      if (!findTab(tab)) changeTabs((tabs) => [...tabs, tab])
      return findTab(tab) as SessionTab
    },
    reorder(keys: ReadonlyArray<string>) {
      const order = keys.flatMap((key) => shown().find((tab) => tabKey(tab) === key) ?? [])
      if (order.length !== shown().length || new Set(order).size !== order.length) return
      const moved = new Set(keys)
      changeTabs((tabs) => tabs.map((tab) => (moved.has(tabKey(tab)) ? order.shift()! : tab)))
    },

    findDraft,
    draft(draftID: string): DraftTab {
      const tab = findDraft(draftID)
      if (!tab) throw new Error(`Draft not found: ${draftID}`)
      return tab
    },
    /** Opens a draft. `initial` is the text that stands in it, or its skills. */
    async newDraft(fields: DraftFields, initial?: string | SkillSelection, model?: PromptModel): Promise<DraftTab> {
      const spare = initial ? undefined : findSpare()
      if (spare) {
        const place = { worktree: undefined, withoutProject: undefined, projectAssignment: undefined, ...fields }
        tabs.updateDraft(spare.draftID, place)
        draftPrompt(spare).renew(model)
        const shown = show(spare)
        void typeAhead(shownPrompt(spare, shown).then(withFocus))
        await shown
        return findDraft(spare.draftID) ?? spare
      }
      const tab: DraftTab = { type: "draft", draftID: uuid(), ...fields }
      const start = typeof initial === "string" ? { prompt: initial, model } : { skill: initial, model }
      const wanted = JSON.stringify([fields, initial ?? ""])
      if (wanted === made?.wanted && performance.now() - made.time < DOUBLE_CLICK_MS && findTab(made.tab))
        return made.tab
      made = { wanted, time: performance.now(), tab }
      draftPrompt(tab, start)
      const shown = startTransition(() => {
        changeTabs((tabs) => [...tabs, tab])
        window.navigate(tabHref(tab))
      })
      void typeAhead(shownPrompt(tab, shown))
      await shown
      return tab
    },
    updateDraft(draftID: string, fields: Partial<DraftFields>) {
      setList((tab) => tab.type === "draft" && tab.draftID === draftID, fields)
    },
    /** The draft's session exists: its tab becomes the session's, in its place. */
    async promoteDraft(draftID: string, session: SessionFields): Promise<void> {
      const route = shownRoute(window.location)
      const onScreen = route.type === "draft" && route.draftID === draftID
      const tab: SessionTab = { type: "session", server: session.server, sessionId: session.sessionId }
      const draftKey = `draft:${draftID}`
      await startTransition(() => {
        changeTabs((tabs) => tabs.map((other) => (tabKey(other) === draftKey ? tab : other)))
        if (recent.key === draftKey) makeRecent(tab)
        if (onScreen) void show(tab)
      })
      memory.remove(draftKey)
      removeDraftRecords(draftID)
    },

    /** For a tab whose session is gone; nobody can take that back. */
    removeTab,
    /** `text` is what stands in a draft. */
    closeTab(index: number, text?: string) {
      const tab = shown()[index]
      if (!tab) return
      closed.change((closed) => pushClosedTab(closed, tab, index, text))
      void removeTab(index)
    },
    async reopenClosedTab(): Promise<void> {
      await closed.ready.promise
      // those of a server that is away can't be shown now
      const candidates = closed.list.filter(({ tab }) => isListed(tab.server))
      const { entry, rest } = takeClosedTab(candidates, newest())
      closed.change((closed) => closed.filter((other) => rest.includes(other) || !candidates.includes(other)))
      if (!entry) return
      if (entry.tab.type === "draft") {
        const { type: _type, draftID: _draftID, ...fields } = entry.tab
        return void (await tabs.newDraft(fields, entry.text))
      }
      const tab = { ...entry.tab }
      await startTransition(() => {
        const before = shown()[entry.index]
        changeTabs((tabs) => {
          const place = before ? tabs.findIndex((other) => tabKey(other) === tabKey(before)) : tabs.length
          return tabs.toSpliced(place, 0, tab)
        })
        select(tab)
      })
    },
    removeSessionTab(session: SessionFields) {
      closed.change((closed) => removeClosedTabs(closed, session.server, [session.sessionId]))
      void removeTab(shown().findIndex((tab) => tabKey(tab) === tabKey({ type: "session", ...session })))
    },
    removeServer(server: string) {
      closed.change((closed) => closed.filter(({ tab }) => tab.server !== server))
      const removed = [...newest(), ...dropped].filter((tab) => tab.server === server)
      changeTabs((tabs) => tabs.filter((tab) => tab.server !== server))
      if (removed.some((tab) => tabKey(tab) === recent.key)) makeRecent(undefined)
      forget(removed)
      const isShown = window.location.pathname.startsWith(sessionHref(server, ""))
      if (isShown || window.active() === server) window.navigate("/")
    },
    /** Sessions were deleted or archived. */
    async removeSessions(input: { server?: string; directory: string; sessionIDs: ReadonlyArray<string> }) {
      const { server = window.active(), directory, sessionIDs } = input
      closed.change((closed) => removeClosedTabs(closed, server, sessionIDs))
      const isRemoved = (tab: Tab) =>
        tab.type === "session" && tab.server === server && sessionIDs.includes(tab.sessionId)
      const removed = newest().filter(isRemoved)
      await startTransition(() => {
        const tabs = shown()
        const { pathname } = window.location
        const onScreen = sessionIDs.find(
          (id) =>
            pathname === sessionHref(server, id) ||
            (legacySessionServer(tabs, id, window.active()) === server &&
              pathname === legacySessionHref(directory, id)),
        )
        const index = tabs.findIndex((tab) => isRemoved(tab) && (tab as SessionTab).sessionId === onScreen)
        // the neighbour's place, counted without the removed ones before it
        const place = tabs.slice(0, Math.max(index, 0)).filter((tab) => !isRemoved(tab)).length
        const remaining = tabs.filter((tab) => !isRemoved(tab))
        changeTabs((tabs) => tabs.filter((tab) => !isRemoved(tab)))
        if (removed.some((tab) => tabKey(tab) === recent.key)) makeRecent(undefined)
        if (onScreen === undefined) return
        const next = index < 0 ? undefined : (remaining[place] ?? remaining[place - 1])
        if (next) makeRecent(next)
        window.navigate(next ? tabHref(next) : "/", { replace: true })
      })
      forget(removed)
    },

    rememberSessionInfo(tab: Tab, { title, directory }: { title: string; directory: string }) {
      const known = info[tabKey(tab)]
      if (known?.title !== title || known.directory !== directory) setInfo(tabKey(tab), { title, directory })
    },
    select,
    remember(tab: Tab) {
      if (recent.key !== tabKey(tab)) makeRecent(tab)
    },
    toggleHome({ home, current }: { home: boolean; current?: Tab }) {
      if (!home) {
        if (current) makeRecent(current)
        return window.navigate("/")
      }
      const last = shown().find((tab) => tabKey(tab) === recent.key)
      if (last) select(last)
    },

    /** A value that lives as long as the tab, whoever asks for it first. */
    state<T>(tab: Tab, name: string, init: () => T): T {
      touch(tab)
      return memory.ensure(tabKey(tab), name, init)
    },
    stateValue: <T>(tab: Tab, name: string) => memory.get<T>(tabKey(tab), name),
  }
  return tabs
}
export type Tabs = ReturnType<typeof createTabs>

export const { provider: TabsProvider, use: useTabs } = createSimpleContext({
  name: "Tabs",
  gate: false,
  init: () => {
    const servers = useServer()
    const wsl = useWslServers()
    const location = useLocation()
    const navigate = useNavigate()
    const keys = createMemo(() => servers.list.map(ServerConnection.key))
    return createTabs({
      servers: keys,
      isAway: (key) =>
        key.startsWith("wsl:")
          ? (wsl.data?.servers.some(({ config }) => `wsl:${config.distro}` === key) ?? true)
          : Boolean(servers.ready.unread?.()),
      active: () => servers.key,
      scopeOf: servers.scope,
      location,
      navigate,
    })
  },
})
