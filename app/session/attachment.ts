import { getFilename } from "../../contract/file-name.ts"
import type { Platform } from "../platform/platform.ts"

export interface Attachment {
  readonly url: string
  readonly filename?: string | undefined
}

/** Saves what a "data:" or "blob:" address holds into the user's downloads. */
export const download = (url: string, name: string): void =>
  Object.assign(document.createElement("a"), { href: url, download: name }).click()

/** Shows the file where it lies; one that doesn't lie anywhere is saved. */
export const openAttachment = async (platform: Pick<Platform, "revealPath">, { url, filename = "" }: Attachment) => {
  const isAbsolute = /^(\/|\\\\|[a-z]:[\\/])/i.test(filename)
  if (isAbsolute && (await platform.revealPath?.(filename).catch(() => false))) return
  // a message may carry any address: a click on another kind would run it, or lead the window away
  if (/^(data|blob):/i.test(url)) download(url, getFilename(filename) || "attachment")
}
