import { createEffect, createSignal, onCleanup } from "solid-js"
import type { SessionPageState } from "./page-state.ts"

/**
 * At first only the newest messages of a conversation are here. Loads the older ones for as long as they are wanted, or
 * until it fails on this visit.
 */
export const useOlderMessages = (page: SessionPageState, areWanted: () => boolean): void => {
  const [failed, setFailed] = createSignal<string>()
  createEffect(() => {
    const { more, loading, loadOlder } = page.timeline.history
    const visit = page.ownership.key()
    if (!areWanted() || !page.timeline.ready() || !more() || loading() || failed() === visit) return
    // not at once: the load that has just ended still holds its place
    const timer = setTimeout(() => void loadOlder().catch(() => setFailed(visit)))
    onCleanup(() => clearTimeout(timer))
  })
}
