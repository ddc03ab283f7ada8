import { createEffect, createSignal, on } from "solid-js"
import { showRequestFailure } from "../../composer/send/failure.ts"
import { useLanguage } from "../../i18n/language.tsx"
import { useServerSync } from "../../sync/contexts.ts"
import type { SessionPageState } from "../page-state.ts"

/** Loads older messages, a page at a time. After a failure it rests until `retry`, or until the server is back. */
export const createHistoryLoader = ({ timeline, ownership, sessionKey }: SessionPageState) => {
  const sync = useServerSync()
  const { t } = useLanguage()
  const [isResting, setResting] = createSignal(false)
  const [inFlight, setInFlight] = createSignal<string>()
  let isTold = false
  const retry = () => void setResting(false)
  createEffect(
    on([sessionKey, () => sync().connections()], () => {
      isTold = false
      retry()
    }),
  )

  const canLoad = () =>
    timeline.ready() &&
    timeline.history.more() &&
    !timeline.history.loading() &&
    !isResting() &&
    inFlight() !== ownership.key()

  const loadOlder = async () => {
    if (!canLoad()) return
    const session = ownership.capture()
    setInFlight(session.key)
    try {
      await timeline.history.loadOlder()
      isTold = false
    } catch (error) {
      if (!session.current()) return
      setResting(true)
      if (!isTold) showRequestFailure(error, t)
      isTold = true
    } finally {
      setInFlight((key) => (key === session.key ? undefined : key))
    }
  }
  return { canLoad, loadOlder: () => void loadOlder(), retry }
}
export type HistoryLoader = ReturnType<typeof createHistoryLoader>
