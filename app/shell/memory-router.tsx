import { createMemoryHistory, MemoryRouter, type MemoryRouterProps } from "@solidjs/router"
import { onCleanup, untrack } from "solid-js"
import { getLastActiveUrl, setLastActiveUrl } from "./start.ts"

/** Begins where the window was when it was last open, and remembers where it is. */
export const DesktopMemoryRouter = (props: MemoryRouterProps & { windowID: string }) => {
  const history = createMemoryHistory()
  const windowID = untrack(() => props.windowID)
  const last = getLastActiveUrl(windowID)
  if (last !== "/") history.set({ value: last, replace: true, scroll: false })
  onCleanup(history.listen((url) => setLastActiveUrl(windowID, url)))
  return <MemoryRouter {...props} history={history} />
}
