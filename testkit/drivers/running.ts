import { readdirSync, readFileSync } from "node:fs"

/** Whether a process still does something. One that has ended can stay listed until the system clears it away. */
export const isRunning = (pid: number | string): boolean => {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, "utf8")
    return status.slice(status.lastIndexOf(")") + 2)[0] !== "Z"
  } catch {
    return false
  }
}

/** What this process holds. */
export const openThings = () => ({
  handles: readdirSync("/proc/self/fd").length,
  children: readFileSync(`/proc/self/task/${process.pid}/children`, "utf8").split(" ").filter(Boolean).length,
  listeners: process.eventNames().reduce((sum, name) => sum + process.listenerCount(name), 0),
})
