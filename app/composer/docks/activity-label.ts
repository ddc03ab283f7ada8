// What the agent is doing right now, as the key of its words.
import { isAnswer } from "../../../contract/answer.ts"
import type { AssistantMessage, Part } from "../../../contract/message.ts"
import { isStudioTool } from "../../../contract/studio-tools.ts"
import type { TextKey } from "../../i18n/language.tsx"

export type Waiting = "permission" | "question" | undefined

const toolsByActivity = {
  command: ["bash", "shell", "powershell", "execute", "code_mode"],
  fileWrite: ["write"],
  fileEdit: ["edit", "apply_patch", "patch"],
  fileRead: ["read"],
  folderList: ["list"],
  search: ["glob", "grep"],
  web: ["webfetch", "websearch"],
  task: ["task"],
  todo: ["todowrite"],
  question: ["question"],
  skill: ["skill"],
  lsp: ["lsp"],
  planExit: ["plan_exit"],
  preview: ["preview_open"],
  browser: ["browser"],
  desktopScreenshot: ["desktop_screenshot"],
  desktop: ["desktop_windows", "desktop_tree", "desktop_act", "desktop_calculator", "desktop_control"],
}
const TOOL_ACTIVITY_KEY: ReadonlyMap<string, TextKey> = new Map(
  Object.entries(toolsByActivity).flatMap(([activity, tools]) =>
    tools.map((tool) => [tool, `corvane.activity.${activity as keyof typeof toolsByActivity}`] as const),
  ),
)

export const toolActivityKey = (tool: string): TextKey =>
  TOOL_ACTIVITY_KEY.get(tool) ?? (isStudioTool(tool) ? "corvane.activity.studio" : "corvane.activity.generic")

export const activityKey = (turn: {
  readonly waiting: Waiting
  readonly isRetrying: boolean
  readonly answer: Pick<AssistantMessage, "time" | "finish" | "error"> | undefined
  /** The answer's. */
  readonly parts: ReadonlyArray<Part>
}): TextKey => {
  if (turn.waiting) return `corvane.activity.${turn.waiting}`
  if (turn.isRetrying) return "corvane.activity.retry"
  const call = turn.parts
    .filter((part) => part.type === "tool")
    .findLast(({ state }) => state.status === "pending" || state.status === "running")
  // a command begins only when the server has compared what those before it have changed
  if (call?.state.status === "running" && call.state.metadata?.comparesFiles === true)
    return "session.review.loadingChanges"
  if (call) return toolActivityKey(call.tool)
  const latest = turn.parts.at(-1)
  if (latest?.type === "reasoning" && latest.time?.end === undefined) return "ui.sessionTurn.status.thinking"
  const isOver = turn.answer?.time.completed !== undefined
  // the server still compares the files, which takes seconds after a command that has changed thousands
  if (isOver && isAnswer(turn.answer!)) return "session.review.loadingChanges"
  const isWriting = latest?.type === "text" && latest.time?.end === undefined && !isOver
  return isWriting ? "corvane.activity.writing" : "corvane.activity.response"
}

/** 75 seconds read "1:15". */
export const clockText = (seconds: number, locale: string): string => {
  const digits = (value: number, minimumIntegerDigits: number) =>
    value.toLocaleString(locale, { minimumIntegerDigits, useGrouping: false })
  return `${digits(Math.floor(seconds / 60), 1)}:${digits(seconds % 60, 2)}`
}
