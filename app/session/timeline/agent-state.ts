// How a sub-agent is doing, and what it has reported.
import type { AssistantMessage, ToolState } from "../../../contract/message.ts"
import {
  callRejected,
  callUnasked,
  subtaskCancelled,
  taskBrokenOff,
  taskCancelled,
  taskFailureCause,
  taskResult,
} from "../../../contract/task.ts"
import { errorOf, metadataOf, textOf, type ToolStatus } from "./rows/tool-call.ts"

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
    // the user has refused one of its calls
    const end = Math.max(...[callRejected, callUnasked].map((start) => report.lastIndexOf(taskBrokenOff(start))))
    return end < 0 ? { status: "completed", report } : { status: "rejected", report: report.slice(0, end).trim() }
  }
  if (state.status !== "error") return { status: state.status, report: "" }
  const error = errorOf(state)
  const isStopped = error === taskCancelled || error === subtaskCancelled || metadataOf(state).interrupted === true
  return isStopped ? { status: "stopped", report: "" } : { status: "error", report: taskFailureCause(error) }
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
