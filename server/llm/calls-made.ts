/** One of the calls that a script makes. */
export interface CodeModeToolCall {
  readonly tool: string
  readonly status: "running" | "completed" | "error"
  readonly input?: Readonly<Record<string, unknown>>
}

/** For who would run the script again: what has been done stays done. */
export const callsMade = (calls: ReadonlyArray<CodeModeToolCall>) =>
  calls.length > 0 &&
  ["These calls were made before that. Don't repeat those that are completed:"]
    .concat(calls.map(({ tool, status, input = {} }) => `- ${tool} (${status}) ${JSON.stringify(input)}`))
    .join("\n")
