import { readFileSync } from "node:fs"

/** Whether a process still does something. One that has ended can stay listed until the system clears it away. */
export const isRunning = (pid: number | string): boolean => {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, "utf8")
    return status.slice(status.lastIndexOf(")") + 2)[0] !== "Z"
  } catch {
    return false
  }
}
