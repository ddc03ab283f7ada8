// The record of what leaves the composer: what stood there, and then the same as its session gets it.
import type { Session } from "../../../contract/session.ts"
import {
  clonePrompt,
  cloneSkills,
  isImagePart,
  promptContent,
  type Prompt,
  type PromptContextItem,
  type PromptMode,
  type PromptStateValue,
} from "../../state/prompt-state.ts"
import { commandOf, type PromptDraft } from "./draft.ts"

type Together = Pick<PromptDraft, "strategy" | "strategyName" | "studio">
export interface Written extends Together, Pick<PromptDraft, "prompt" | "skill"> {
  readonly mode: PromptMode
  readonly context: PromptContextItem[]
}

export const writtenIn = (target: PromptStateValue, mode: PromptMode, together: Together): Written => ({
  ...together,
  mode,
  prompt: clonePrompt(target.current()),
  context: target.context.items().map((item) => ({ ...item })),
  skill: mode === "normal" ? cloneSkills(target.skill.current()) : undefined,
})

/** A line of the shell takes no files along. */
export const forHistory = ({ prompt, mode }: Written): Prompt =>
  mode === "normal" ? prompt : prompt.filter((part) => !isImagePart(part))

export interface Circumstances {
  readonly session: Session
  readonly choice: Pick<PromptDraft, "agent" | "isWorkflowAgent" | "model" | "variant">
  readonly commands: ReadonlyArray<{ readonly name: string }>
  /** What one of the page's own slash words stands for. */
  readonly instruction: string | undefined
  readonly projectPeers: PromptDraft["projectPeers"]
}
export interface Leaving {
  readonly kind: "prompt" | "command" | "shell"
  readonly draft: PromptDraft
}

export const leaving = ({ mode, ...written }: Written, around: Circumstances): Leaving => {
  const { session, choice, commands, instruction, projectPeers } = around
  const prompt = instruction ? withInstruction(written.prompt, instruction) : written.prompt
  const place = { sessionID: session.id, sessionDirectory: session.directory }
  const draft = { ...written, ...place, ...choice, prompt, projectPeers }
  if (mode === "shell") return { kind: "shell", draft }
  return { kind: commandOf(draft, commands) ? "command" : "prompt", draft }
}

const withInstruction = (prompt: Prompt, instruction: string): Prompt => {
  const text = promptContent(prompt)
  if (text.includes(instruction)) return prompt
  const content = `\n\n${instruction}`
  return [...prompt, { type: "text", content, start: text.length, end: text.length + content.length }]
}
