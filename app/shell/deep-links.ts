// Links that the system hands to the application. They wait here until a part of the page reads them.
import type { Bridge } from "../../contract/bridge.ts"

interface Queue {
  /** All that came since the page was loaded, the oldest first. */
  deepLinks: string[]
}
declare global {
  var __KESTRUNE__: Queue | undefined
}

export const emitDeepLinks = (urls: readonly string[]): void => {
  if (!urls.length) return
  globalThis.__KESTRUNE__ ??= { deepLinks: [] }
  globalThis.__KESTRUNE__.deepLinks = [...globalThis.__KESTRUNE__.deepLinks, ...urls]
  window.dispatchEvent(new CustomEvent("kestrune:deep-link", { detail: { urls } }))
}

export const listenForDeepLinks = (bridge: Partial<Bridge>): void => {
  bridge.consumeInitialDeepLinks?.().then(emitDeepLinks, (error) => console.error("No links from the shell", error))
  bridge.onDeepLink?.(emitDeepLinks)
}
