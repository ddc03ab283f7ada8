import { Socket } from "node:net"
import type { ParentPort } from "./types.ts"

/** What a utility process has of its main process; undefined in a process that was started in another way. */
export const parentPort: ParentPort | undefined = process.send && {
  post: (message) => void (process.connected && process.send?.(message)),
  on(_event, f) {
    const hear = (data: unknown, connection?: unknown) =>
      f({ data, ...(connection instanceof Socket && { connection }) })
    process.on("message", hear)
    return () => process.off("message", hear)
  },
}

if (parentPort) process.once("disconnect", () => process.exit()) // the main process has gone, however it went
