import type * as ChildProcess from "node:child_process"
import type * as Files from "node:fs"
import type * as Timers from "node:timers/promises"

export interface Installation {
  /** The process whose end is waited for, and for how many milliseconds. */
  readonly pid: number
  readonly patience: number
  readonly root: string
  /** A folder beside the root, with the new version as "new". */
  readonly work: string
  /** Starts whichever version stands at the root in the end. */
  readonly command: readonly [string, ...string[]]
}

/** Swaps the folders once the application has ended. Goes into a file as text, to run in a process of its own. */
export const installer = async ({ pid, patience, root, work, command: [program, ...args] }: Installation) => {
  const { existsSync, readdirSync, renameSync, rmSync }: typeof Files = process.getBuiltinModule("node:fs")
  const { spawn }: typeof ChildProcess = process.getBuiltinModule("node:child_process")
  const { setTimeout: sleep }: typeof Timers = process.getBuiltinModule("node:timers/promises")
  const isRunning = () => {
    try {
      return process.kill(pid, 0)
    } catch {
      return false
    }
  }
  // on Windows a folder stays locked for a while after its programs have ended
  const move = async (from: string, to: string) => {
    for (let tries = process.platform === "win32" ? 100 : 1; tries > 0; tries--)
      try {
        renameSync(from, to)
        return true
      } catch {
        await sleep(100)
      }
    return false
  }
  const tidy = () => rmSync(work, { recursive: true, force: true, maxRetries: 5 })

  process.stdout.write("waiting\n")
  for (const end = Date.now() + patience; isRunning(); await sleep(50)) if (Date.now() > end) return tidy()
  const old = `${work}/old`
  let mayGo = true
  if (await move(root, old)) {
    if (await move(`${work}/new`, root)) {
      // what the user has put beside the program is his
      for (const name of readdirSync(old))
        if (!existsSync(`${root}/${name}`) && !(await move(`${old}/${name}`, `${root}/${name}`))) mayGo = false
    } else if (!(await move(old, root))) return // the only copy of the old version stays where it is
  }
  spawn(program, args, { cwd: root, detached: true, stdio: "ignore", windowsHide: true }).unref()
  if (mayGo) tidy()
}
