// Notices once that the application has a new version.
import { createEffect, createSignal, untrack } from "solid-js"
import { createStore } from "solid-js/store"
import { usePlatform } from "../platform/platform.ts"
import { useSettings } from "../settings/settings.tsx"
import { persisted } from "../storage/persisted.ts"
import { createSimpleContext } from "../ui/context.tsx"

const createHighlights = () => {
  const { version } = usePlatform()
  const settings = useSettings()
  const [seen, setSeen, , ready] = persisted("highlights.v1", createStore<{ version?: string }>({}))
  const [range, setRange] = createSignal<{ from: string; to: string }>()
  const markSeen = () => void (version && setSeen("version", version))
  let isDone = false
  createEffect(() => {
    if (isDone || !ready() || !settings.ready() || !version) return
    isDone = true
    const last = untrack(() => seen.version)
    if (last === version) return
    if (last !== undefined) setRange({ from: last, to: version })
    markSeen()
  })
  return {
    ready,
    /** The version before the change, and the one after it. */
    from: () => range()?.from,
    to: () => range()?.to,
    get last() {
      return seen.version
    },
    markSeen,
  }
}

export const { provider: HighlightsProvider, use: useHighlights } = createSimpleContext({
  name: "Highlights",
  gate: false,
  init: createHighlights,
})
