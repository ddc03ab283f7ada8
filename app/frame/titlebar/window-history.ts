import { useLocation, useNavigate } from "@solidjs/router"
import { createEffect, createMemo, createSignal } from "solid-js"
import { currentRoute, tabHref, type Tab } from "../../state/tab-list.ts"
import { useTabs } from "../../state/tabs.ts"
import { applyPath, backPath, forwardPath, type HistoryStep, type TitlebarHistory } from "./history.ts"

const draftOf = (path: string) => {
  const { pathname, search } = new URL(path, "http://page")
  const route = pathname === "/new-session" ? currentRoute(pathname, search) : undefined
  return route?.type === "draft" ? route.draftID : undefined
}

/** Back and forward through what the window has shown. */
export const createWindowHistory = () => {
  const location = useLocation()
  const navigate = useNavigate()
  const tabs = useTabs()
  const [history, setHistory] = createSignal<TitlebarHistory>({ stack: [], index: 0 })
  const path = createMemo(() => location.pathname + location.search + location.hash)

  createEffect<{ tabs: ReadonlyArray<Tab>; path?: string }>(
    (before) => {
      const now = { tabs: [...tabs.store], path: path() }
      setHistory((state) => {
        const followed = followPromotions(state, before.tabs, now.tabs)
        return now.path === before.path ? followed : applyPath(followed, now.path)
      })
      return now
    },
    { tabs: [] },
  )

  // a closed draft's address leads home, and a step to the page that is shown would be none
  const skips = (entry: string) => {
    const draftID = draftOf(entry)
    return entry === path() || (draftID !== undefined && !tabs.findDraft(draftID))
  }
  const back = createMemo(() => backPath(history(), skips))
  const forward = createMemo(() => forwardPath(history(), skips))
  const take = (step: HistoryStep | undefined) => {
    if (!step) return
    setHistory(step.state)
    navigate(step.to)
  }
  return {
    canGoBack: () => back() !== undefined,
    canGoForward: () => forward() !== undefined,
    back: () => take(back()),
    forward: () => take(forward()),
  }
}

/** A draft that was sent has left its place among the tabs to its session. Its entries become the session's too. */
const followPromotions = (
  state: TitlebarHistory,
  before: ReadonlyArray<Tab>,
  after: ReadonlyArray<Tab>,
): TitlebarHistory => {
  const known = new Set(before.map(tabHref))
  const sessions = new Map<string | undefined, string>()
  before.forEach((tab, index) => {
    const successor = after[index]
    const isGone = !after.some((other) => tabHref(other) === tabHref(tab))
    if (tab.type === "draft" && isGone && successor?.type === "session" && !known.has(tabHref(successor)))
      sessions.set(tab.draftID, tabHref(successor))
  })
  return sessions.size ? { ...state, stack: state.stack.map((entry) => sessions.get(draftOf(entry)) ?? entry) } : state
}
