import { once } from "node:events"
import { connect } from "node:net"
import { errorMessage } from "../../runtime/error.ts"
import { liesInPrivate, readStatus, socketPath } from "./socket.ts"

/** corvane mcp browser: joins standard input and output to the browser's socket, until either side ends. */
export default async (args: string[]) => {
  if (args.join(" ") !== "browser") throw new Error("corvane mcp browser")
  const path = socketPath()
  if (!(await liesInPrivate(path))) throw new Error(`The browser's socket doesn't lie in a private directory: ${path}`)
  const socket = connect(path)
  await once(socket, "connect").catch(async (error: unknown) => {
    const { state = "connected" } = (await readStatus(path)) ?? {}
    throw new Error(`The browser can't be reached: ${state === "connected" ? errorMessage(error) : state}`)
  })
  process.stdin.pipe(socket).pipe(process.stdout)
  await once(socket, "close").finally(() => process.stdin.destroy())
}
