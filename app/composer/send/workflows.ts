// Slash commands that need no command on the server: each adds an instruction to the prompt.
import type { Language } from "../../i18n/language.tsx"

export const corvaneWorkflows = [
  {
    id: "finish",
    shortcut: "corvane.quick.finishShortcut",
    names: ["довести", "до-конца", "finish-task"],
    title: "corvane.workflow.finish",
    description: "corvane.workflow.finishDescription",
    prompt: "corvane.workflow.finishPrompt",
  },
  {
    id: "audit",
    shortcut: "corvane.quick.auditShortcut",
    names: ["аудит", "audit-project"],
    title: "corvane.workflow.audit",
    description: "corvane.workflow.auditDescription",
    prompt: "corvane.workflow.auditPrompt",
  },
] as const
export type Workflow = (typeof corvaneWorkflows)[number]

/** The first word of the text without its slash; nothing when it has none. */
export const slashWord = (text: string): string | undefined => /^\s*\/(\S*)/.exec(text)?.[1]

/** The word that the user's language has for it. */
export const workflowTrigger = ({ shortcut }: Workflow, t: Language["t"]): string => t(shortcut).slice("/".length)

export const corvaneWorkflow = (text: string, t: Language["t"]): Workflow | undefined => {
  const word = slashWord(text)?.toLowerCase()
  return corvaneWorkflows.find((each) => [workflowTrigger(each, t), ...each.names].some((name) => name === word))
}
