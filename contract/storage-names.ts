import { checksum } from "./encode.ts"

/** In local storage only names that begin so may make room for others. */
export const LOCAL_PREFIX = "kestrune."

/** What belongs to all windows: under "server" their servers and open projects. */
export const windowStore = "kestrune.global.dat"

export const safeName = (text: string): string => text.replace(/[^\w.-]/g, "-")

/** The page's file for what belongs to `text`: to a directory, or to a draft. */
export const storageName = (kind: "workspace" | "draft", text: string): string =>
  `${LOCAL_PREFIX}${kind}.${safeName(text.slice(0, 12) || kind)}.${checksum(text)}.dat`

export const draftStorage = (draftID: string): string => storageName("draft", draftID)
