// Windows' jobs. What a program starts is in its job, too, and ends with that: also when the server itself is killed.
import { loadCLibrary } from "./c-library.ts"
import type { CLibrary } from "./c-library.ts"

export interface Job {
  readonly isEmpty: () => boolean
  /** Ends all that is in it. */
  readonly end: () => void
}

const killOnClose = 0x2000
const mayBeAssigned = 0x0101
const basicAccounting = 1
const extendedLimits = 9

let system: CLibrary | undefined
/** Before the first job. Without the library there are none. */
export const prepareJobs = async (): Promise<void> => {
  if (process.platform === "win32") system ??= await loadCLibrary("kernel32.dll").catch(() => undefined)
}

/** Right after the program has started: what it starts before that is in no job. */
export const openJob = (pid: number): Job | undefined => {
  if (!system) return undefined
  const { call } = system
  const job = call("CreateJobObjectW", 0, 0)
  const limits = Buffer.alloc(144)
  limits.writeUInt32LE(killOnClose, 16)
  const own = call("OpenProcess", mayBeAssigned, 0, pid)
  const isAssigned =
    call("SetInformationJobObject", job, extendedLimits, limits, limits.length) !== 0 &&
    call("AssignProcessToJobObject", job, own) !== 0
  if (own) call("CloseHandle", own)
  if (!isAssigned) {
    call("CloseHandle", job)
    return undefined
  }
  let isOpen = true
  const end = () => {
    if (isOpen) call("CloseHandle", job)
    isOpen = false
  }
  return {
    isEmpty: () => {
      if (!isOpen) return true
      const counts = Buffer.alloc(48)
      call("QueryInformationJobObject", job, basicAccounting, counts, counts.length, 0)
      const isEmpty = counts.readUInt32LE(40) === 0
      if (isEmpty) end() // nothing gets into it any more
      return isEmpty
    },
    end,
  }
}
