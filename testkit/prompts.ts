// What a user has open and has typed, as a window finds it when it starts:
//
//   const draft = draftTab("d1", "/project")
//   const prompt = writtenPrompt({ text: "Look at @a.ts", files: ["a.ts"], comments: { "a.ts": "Why?" } })
//   await leaveOpen(shell, "window", [draft, sessionTab("ses_1")], { d1: prompt })
import { Persist, windowStorage } from "../app/storage/keys.ts"
import { contextItemKey, promptStore, type PromptPart, type PromptState } from "../app/state/prompt-state.ts"
import { tabKey, type DraftTab, type SessionTab, type Tab } from "../app/state/tab-list.ts"
import type { FakeShell } from "./bridge.ts"

export const sessionTab = (sessionId: string, server = "sidecar"): SessionTab => ({
  type: "session",
  server,
  sessionId,
})
export const draftTab = (draftID: string, directory: string, server = "sidecar"): DraftTab => ({
  type: "draft",
  server,
  draftID,
  directory,
})

interface Written {
  text: string
  /** Paths and agents that the text mentions as "@name". */
  files?: string[]
  agents?: string[]
  /** Ids of pictures in the shell's draft store. */
  pictures?: string[]
  skills?: string[]
  /** A comment on the first line of each file. */
  comments?: Record<string, string>
}

/** A prompt with the caret at its end. */
export const writtenPrompt = (written: Written): PromptState => {
  const { text, files = [], agents = [], pictures = [], skills = [], comments = {} } = written
  const mentions = new Map([...files, ...agents].map((name) => [`@${name}`, name]))
  const parts: PromptPart[] = []
  let start = 0
  for (const content of text.split(/(@[^\s,]+)/).filter(Boolean)) {
    const [name, place] = [mentions.get(content), { content, start, end: start + content.length }]
    start = place.end
    if (name === undefined) parts.push({ type: "text", ...place })
    else parts.push(files.includes(name) ? { type: "file", path: name, ...place } : { type: "agent", name, ...place })
  }
  const images = pictures.map((id): PromptPart => ({
    type: "image",
    id,
    filename: `${id}.png`,
    mime: "image/png",
    blob: { id },
  }))
  const selection = { startLine: 1, startChar: 0, endLine: 1, endChar: 0 }
  const items = Object.entries(comments).map(([path, comment]) => {
    const item = { type: "file" as const, path, selection, comment, commentID: `comment-${path}` }
    return { ...item, key: contextItemKey(item) }
  })
  const store = promptStore({ skill: skills.map((name) => ({ name })) })
  return { ...store, prompt: [...parts, ...images], cursor: text.length, context: { items } }
}

/** Fills the shell's storage of a window. The first tab was the active one. `prompts` are those of the drafts, by id. */
export const leaveOpen = async (
  shell: FakeShell,
  windowID: string,
  tabs: ReadonlyArray<Tab>,
  prompts: Readonly<Record<string, PromptState>> = {},
) => {
  const { bridge } = shell.window(windowID)
  const set = (key: string, value: unknown) =>
    bridge.storeSet(windowStorage(windowID), key, JSON.stringify(value), undefined)
  await set("tabs", tabs)
  await set("tabs.recent", tabs[0] ? { key: tabKey(tabs[0]) } : {})
  for (const [draftID, prompt] of Object.entries(prompts)) {
    const { storage, key } = Persist.draft(draftID, "prompt")
    await bridge.draftSet(`${storage}:${key}`, JSON.stringify(prompt), undefined)
  }
}
