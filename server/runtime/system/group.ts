// A program and all that it starts, to be ended together. Windows has no groups of processes: there a job takes their place.
import { openJob } from "./job.ts"
import { groupExists, stopGroup } from "./process.ts"

export interface Group {
  /** The number of the program, and outside Windows of the group. */
  readonly pid: number
  /** Whether any of them still runs. */
  readonly exists: () => boolean
  /** Kills those that are left after `grace` milliseconds; with 0 that is done before this returns. */
  readonly stop: (grace: number) => Promise<void>
}

/** Right after `Process.spawn`, and after `prepareJobs`. Nothing for a program that couldn't be started. */
export const groupOf = ({ pid, exited }: { pid?: number; exited: Promise<unknown> }): Group | undefined => {
  if (pid === undefined) return undefined
  if (process.platform !== "win32")
    return { pid, exists: () => groupExists(pid), stop: (grace) => stopGroup(pid, grace) }
  const job = openJob(pid)
  let hasEnded = false // from then on the number may be somebody else's
  const end = () => void (hasEnded = true)
  exited.then(end, end)
  return {
    pid,
    exists: () => !hasEnded || job?.isEmpty() === false,
    stop: async (grace) => {
      const stopping = hasEnded ? undefined : stopGroup(pid, grace)
      if (grace > 0) await stopping // with 0 the server itself is ending
      job?.end()
    },
  }
}
