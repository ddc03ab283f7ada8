// Slash commands that need no command on the server: each adds an instruction to the prompt.

export const corvaneWorkflows = [
  {
    id: "finish",
    trigger: "довести",
    aliases: ["до-конца", "finish-task"],
    title: "corvane.workflow.finish",
    description: "corvane.workflow.finishDescription",
    prompt: "corvane.workflow.finishPrompt",
  },
  {
    id: "audit",
    trigger: "аудит",
    aliases: ["audit-project"],
    title: "corvane.workflow.audit",
    description: "corvane.workflow.auditDescription",
    prompt: "corvane.workflow.auditPrompt",
  },
] as const
export type Workflow = (typeof corvaneWorkflows)[number]

/** The first word of the text without its slash; nothing when it has none. */
export const slashWord = (text: string): string | undefined => /^\s*\/(\S*)/.exec(text)?.[1]

export const corvaneWorkflow = (text: string): Workflow | undefined => {
  const word = slashWord(text)?.toLowerCase()
  return corvaneWorkflows.find(({ trigger, aliases }) => [trigger, ...aliases].some((name) => name === word))
}
