// How a sub-agent is doing, and what it has reported.
import type { AssistantMessage, ToolState } from "../../../contract/message.ts"
import { taskFailureCause, taskResult } from "../../../contract/task.ts"
import { errorOf, metadataOf, textOf, wasStopped, type ToolStatus } from "./rows/tool-call.ts"

export type AgentStatus = ToolStatus | "stopped" | "background" | "rejected"
export interface AgentOutcome {
  readonly status: AgentStatus
  /** Empty for none. */
  readonly report: string
}

/** Of a call that waits for its sub-agent. */
export const taskOutcome = (state: ToolState): AgentOutcome => {
  if (state.status === "completed") {
    const output = textOf(state.output)
    const report = taskResult(output) ?? output.trim()
    return { status: metadataOf(state).refused === true ? "rejected" : "completed", report }
  }
  if (state.status !== "error") return { status: state.status, report: "" }
  return wasStopped(state)
    ? { status: "stopped", report: "" }
    : { status: "error", report: taskFailureCause(errorOf(state)) }
}

/** Of a sub-agent that goes on after its call has returned: its own session tells. */
export const backgroundOutcome = (child: {
  readonly isWorking: boolean
  readonly last: AssistantMessage | undefined
  lastText(message: AssistantMessage): string
  /** For an error without words. */
  readonly failed: string
}): AgentOutcome => {
  const { last } = child
  if (child.isWorking) return { status: "running", report: "" }
  if (last?.time.completed === undefined) return { status: "background", report: "" }
  if (!last.error) return { status: "completed", report: child.lastText(last) }
  if (last.error.name === "MessageAbortedError") return { status: "stopped", report: "" }
  return { status: "error", report: textOf(last.error.data?.message) || child.failed }
}
