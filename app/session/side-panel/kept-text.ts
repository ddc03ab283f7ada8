// What somebody has typed in a file and neither saved nor cancelled: it outlasts the window, as a prompt does.
import { createStore, unwrap } from "solid-js/store"
import type { Platform } from "../../platform/platform.ts"
import { Persist } from "../../storage/keys.ts"
import { persisted, removePersisted } from "../../storage/persisted.ts"

interface Stored {
  /** The file as it was when the text was begun. */
  original?: string | undefined
  text?: string | undefined
  /** What was typed before somebody else has changed the file. */
  earlier?: string | undefined
}

export interface KeptText {
  /** The edited text of today's file. */
  readonly text: string | undefined
  /** The edited text of a file that has changed since. */
  readonly earlier: string | undefined
  keep(text: string | undefined): void
  drop(): void
}

/** `original`: what the file holds now. */
export const openKeptText = async (
  directory: string,
  file: string,
  original: string,
  platform: Platform,
): Promise<KeptText> => {
  const target = { ...Persist.prompt(Persist.workspace(directory, `text:${file}`)), whole: true as const }
  const [stored, setStored, , ready] = persisted(target, createStore<Stored>({}), platform)
  await ready.promise
  const last = { ...unwrap(stored) }
  if (last.text !== undefined && last.original !== original) {
    last.earlier = last.earlier ? `${last.earlier}\n\n${last.text}` : last.text
    last.text = undefined
    setStored({ ...last, original })
  }
  return {
    text: last.text,
    earlier: last.earlier,
    keep: (text) => setStored({ original, text }),
    drop: () => removePersisted(target, platform),
  }
}
