// What the server writes around a sub-agent's answer and other calls, and how the page reads it back.

const opening = "<task_result>"
const closing = "</task_result>"

/** The error of a task that the user has stopped. */
export const taskCancelled = "Task cancelled"
/** The error of a command's subtask that the user has stopped. */
export const subtaskCancelled = "Cancelled"

/** The error of any call that a stop or a crash has left open. */
export const toolAborted = "Tool execution aborted"

/** How the error of a call begins that the user has denied. His words may follow. */
export const callRejected = "The user rejected permission to use this specific tool call"
/** The same for one whose request nobody has seen: it waited behind the one that the user has denied. */
export const callUnasked =
  "This call wasn't run, and the user hasn't seen it: he rejected another one that was asked about at the same time"
/** How the error of a call begins that a rule forbids. */
export const callForbidden = "The user has specified a rule which prevents you from using this specific tool call"

/** Why an answer broke off that nobody has stopped: the message of its `MessageAbortedError`. */
export const answerLeftOpen = "The server ended before this was finished"
/** The same where Corvane was closed in good order: what the answer has done until then is stored. */
export const answerClosed = "Corvane was closed before this was finished"
/** Whether an answer ended with its server, and not because the user has stopped it. */
export const endedWithServer = (message: string): boolean => [answerLeftOpen, answerClosed].includes(message)

/** In a message of the user, for a call that the user has made in the model's place. */
export const calledByUser = "The following tool was executed by the user"

export const taskTitle = (description: string, agent: string) => `${description} (@${agent} subagent)`

export const taskOutput = (taskID: string, answer: string) =>
  [`task_id: ${taskID} (pass it to continue this task)`, "", opening, answer, closing].join("\n")

/** The sub-agent's answer; nothing in an output that has none. */
export const taskResult = (output: string): string | undefined => {
  const start = output.indexOf(opening)
  const end = output.lastIndexOf(closing)
  return start >= 0 && end > start ? output.slice(start + opening.length, end).trim() : undefined
}

/** The end of a sub-agent's answer that broke off with a failed call. */
export const taskBrokenOff = (error: string) => `The sub-agent ended here: ${error}`

export const taskFailure = (taskID: string, cause: string) => `Subagent failed (task_id: ${taskID}): ${cause}`

/** What people read of a task's error. */
export const taskFailureCause = (error: string): string =>
  error
    .replace(/^(Error|Tool execution failed): /, "")
    .replace(/^Subagent failed \(task_id:[^)]*\):\s*/, "")
    .replace(/^Error: /, "")
