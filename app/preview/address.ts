import { sessionBrowser } from "../state/layout/browser-pages.ts"
import { marks } from "../ui/icons/marks.ts"

/** Who has just opened an empty preview goes on with its address. Call it once the preview is to be shown. */
export const focusBlankAddress = (owner: string) =>
  queueMicrotask(() => {
    if (sessionBrowser(owner).isBlank()) document.querySelector<HTMLElement>(marks.previewAddress)?.focus()
  })
