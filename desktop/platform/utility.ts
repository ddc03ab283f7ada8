import { execFile, fork } from "node:child_process"
import { Events } from "./events.ts"
import type { ProcessGone, Utility, UtilityProcess } from "./types.ts"

/** Processes of ours beside the main one. They end with it: see parent-port.ts. */
export const utility = (gone: (process: ProcessGone) => void): Utility => ({
  start(script, { name, env, cwd }): UtilityProcess {
    const events = new Events<{ message: unknown; exit: number; error: Error }>()
    const child = fork(script, {
      env,
      ...(cwd !== undefined && { cwd }),
      serialization: "advanced", // bytes stay bytes
      stdio: ["ignore", "pipe", "pipe", "ipc"],
      // Ctrl+C in a terminal is for the main process, which ends this one: so not in its group, nor in its console
      detached: process.platform !== "win32",
      windowsHide: true,
    })
    child.on("message", (message) => events.emit("message", message))
    child.on("error", (error) => events.emit("error", error))
    child.once("exit", (code, signal) => {
      const exitCode = code ?? 128
      if (exitCode !== 0) gone({ kind: "utility", name, reason: signal ?? "abnormal-exit", exitCode })
      events.emit("exit", exitCode)
    })
    return {
      stdout: child.stdout!,
      stderr: child.stderr!,
      // it may be gone: "exit" tells
      post: (message, connection) =>
        void child.send(message as object, connection, (error) => void (error && connection?.destroy())),
      onMessage: (f) => events.on("message", f),
      onExit: (f) => events.on("exit", f),
      onError: (f) => events.on("error", f),
      kill() {
        // there nobody is asked first, so what it has started can't be left to it
        if (process.platform === "win32")
          return void execFile("taskkill", ["/pid", `${child.pid}`, "/t", "/f"], { windowsHide: true }, () => {})
        child.kill()
        setTimeout(() => child.exitCode === null && child.kill("SIGKILL"), 2000).unref()
      },
    }
  },
})
