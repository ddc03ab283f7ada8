// The socket to one terminal's program. After a loss it is made again and goes on where it was.
import type { DirectorySDK } from "../../client/server-sdk.ts"
import { FIRST_TRIES, RECONNECT_MAX_MS, RECONNECT_MS, SIZE_MS } from "./settings.ts"

/** The server closes so when the program has ended, and only then. */
const NORMAL_CLOSURE = 1000

/** Why no more sockets are opened. Only with "gone" has the program ended: else it runs on, and may be tried again. */
export type ConnectionEnd = { reason: "gone"; code: number } | { reason: "refused"; status: number | undefined }

interface ConnectionOptions {
  readonly sdk: Pick<DirectorySDK, "directory" | "api" | "terminalAddress">
  readonly id: string
  /** Where the output is taken up: 0 with all that the server still has, -1 with what comes from now on. */
  readonly cursor: number
  onOpen(): void
  onOutput(text: string): void
  /** All earlier output has come: what comes from now on is new. */
  onCaughtUp(): void
  /** The program has ended. */
  onExit(): void
  onEnd(end: ConnectionEnd): void
}

/** The position that a control frame tells. */
const positionIn = (frame: ArrayBuffer): number | undefined => {
  const bytes = new Uint8Array(frame)
  if (bytes[0] !== 0) return undefined
  try {
    const { cursor } = JSON.parse(new TextDecoder().decode(bytes.subarray(1)))
    return Number.isSafeInteger(cursor) && cursor >= 0 ? cursor : undefined
  } catch {
    return undefined
  }
}

export const connectTerminal = (options: ConnectionOptions) => {
  const { sdk, id } = options
  let seek = options.cursor
  let tries = 0
  let hasOpened = false
  let socket: WebSocket | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let isOver = false

  const fail = (end: ConnectionEnd) => {
    if (isOver) return
    isOver = true
    options.onEnd(end)
  }

  const gone = async () => {
    try {
      const { data } = await sdk.api.pty.get({ ptyID: id, location: { directory: sdk.directory } })
      return data.status === "exited"
    } catch (error) {
      return (error as { cause?: { status?: number } }).cause?.status === 404
    }
  }

  const retry = (code: number) => {
    if (isOver) return
    // a browser doesn't tell why a socket is refused
    if (!hasOpened && socket && tries >= FIRST_TRIES) return fail({ reason: "refused", status: undefined })
    const again = async () => {
      if (await gone()) fail({ reason: "gone", code })
      else if (!isOver) await connect()
    }
    timer = setTimeout(() => void again(), Math.min(RECONNECT_MS * 2 ** tries++, RECONNECT_MAX_MS))
  }

  const onMessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
    if (typeof data === "string") {
      seek = Math.max(0, seek) + data.length
      return options.onOutput(data)
    }
    const position = positionIn(data)
    if (position === undefined) return
    seek = position
    options.onCaughtUp()
  }

  const open = (address: URL) => {
    if (isOver) return
    socket = new WebSocket(address)
    socket.binaryType = "arraybuffer"
    socket.onopen = () => {
      tries = 0
      hasOpened = true
      options.onOpen()
    }
    socket.onmessage = onMessage
    socket.onclose = ({ code }) => (code === NORMAL_CLOSURE ? options.onExit() : retry(code))
  }

  const connect = async () => {
    const address = await sdk.terminalAddress(id, seek).catch(() => undefined)
    // no answer is a lost connection, with the code that a browser gives for one
    if (address === undefined) retry(1006)
    else if (typeof address === "number") fail({ reason: "refused", status: address })
    else open(address)
  }
  void connect()

  return {
    /** How much of the output has arrived, as the server counts it. Nothing while that isn't known. */
    position: () => (seek < 0 ? undefined : seek),
    /** What is typed without a connection is dropped: later it would surprise. */
    send: (data: string) => void (socket?.readyState === WebSocket.OPEN && socket.send(data)),
    close() {
      isOver = true
      clearTimeout(timer)
      if (!socket) return
      socket.onopen = socket.onmessage = socket.onclose = null
      socket.close(NORMAL_CLOSURE)
    },
  }
}
export type TerminalConnection = ReturnType<typeof connectTerminal>

interface Size {
  readonly cols: number
  readonly rows: number
}

/** Tells the first size at once, and of later ones only the last of each short while. */
export const createSizeReporter = (pushSize: (size: Size) => Promise<unknown>) => {
  let last: Size | undefined
  let pending: Size | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  const send = () => {
    const size = pending
    timer = undefined
    if (!size || (size.cols === last?.cols && size.rows === last.rows)) return
    last = size
    // a size that didn't arrive is told again with the next connection
    pushSize(size).catch(() => last === size && (last = undefined))
  }
  const scheduleSize = ({ cols, rows }: Size) => {
    pending = { cols, rows }
    if (!last) send()
    else timer ??= setTimeout(send, SIZE_MS)
  }
  return {
    scheduleSize,
    /** Another window that shows the terminal may have given it its own size. */
    repeatSize(size: Size) {
      last = undefined
      scheduleSize(size)
    },
    stop: () => clearTimeout(timer),
  }
}
