// The socket to one terminal's program. After a loss it is made again and goes on where it was.
import type { PtyID } from "../../../contract/identifier.ts"
import { authTokenFromCredentials, type ServerConnection } from "../../client/connection.ts"
import type { DirectorySDK } from "../../client/server-sdk.ts"
import type { Protocol } from "../../client/v1-api.ts"
import { FIRST_TRIES, RECONNECT_MAX_MS, RECONNECT_MS, SIZE_MS } from "./settings.ts"

const NORMAL_CLOSURE = 1000

export const terminalWebSocketURL = (input: {
  protocol: Protocol
  url: string
  id: string
  directory: string
  cursor: number
  ticket?: string | undefined
  sameOrigin: boolean
  username?: string | null | undefined
  password?: string | null | undefined
  authToken?: boolean | undefined
}): URL => {
  const isV1 = input.protocol === "v1"
  const base = input.url.replace(/\/+$/, "")
  const url = new URL(`${base}${isV1 ? "" : "/api"}/pty/${encodeURIComponent(input.id)}/connect`)
  url.protocol = url.protocol === "https:" ? "wss:" : "ws:"
  url.searchParams.set(isV1 ? "directory" : "location[directory]", input.directory)
  url.searchParams.set("cursor", String(input.cursor))
  if (input.ticket) url.searchParams.set("ticket", input.ticket)
  else if (isV1 && input.password && (!input.sameOrigin || input.authToken))
    url.searchParams.set("auth_token", authTokenFromCredentials(input))
  return url
}

/** Why no more sockets are opened. Only with "gone" has the program ended: else it runs on, and may be tried again. */
export type ConnectionEnd = { reason: "gone"; code: number } | { reason: "refused"; status: number | undefined }

interface ConnectionOptions {
  readonly sdk: Pick<DirectorySDK, "protocol" | "url" | "directory" | "client" | "api">
  readonly server: ServerConnection
  readonly id: string
  /** Where the output is taken up: 0 with all that the server still has, -1 with what comes from now on. */
  readonly cursor: number
  onOpen(): void
  onOutput(text: string): void
  /** What comes after this is new. */
  onCaughtUp(): void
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
  const { sdk, server, id } = options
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

  const open = (protocol: Protocol, ticket?: string) => {
    if (isOver) return
    const page = globalThis.location as Location | undefined
    const base = new URL(sdk.url, page?.href)
    const address = terminalWebSocketURL({
      ...server.http,
      protocol,
      id,
      ticket,
      url: base.href,
      directory: sdk.directory,
      cursor: seek,
      sameOrigin: base.origin === page?.origin,
      authToken: server.type === "http" && server.authToken,
    })
    socket = new WebSocket(address)
    socket.binaryType = "arraybuffer"
    socket.onopen = () => {
      tries = 0
      hasOpened = true
      options.onOpen()
    }
    socket.onmessage = onMessage
    socket.onclose = ({ code }) => code !== NORMAL_CLOSURE && retry(code)
  }

  const connect = async () => {
    const protocol = await sdk.protocol
    const asking = { headers: { "x-kestrune-ticket": "1" }, throwOnError: false } as const
    const { pty, v2 } = sdk.client
    const terminal = { ptyID: id as PtyID }
    const answer = await (protocol === "v1" ? pty : v2.pty).connectToken(terminal, asking).catch(() => undefined)
    // no answer is a lost connection, with the code that a browser gives for one
    if (!answer) return retry(1006)
    const { status } = answer.response
    // an older server has no tickets; for an address that it doesn't know it may serve its page
    const hasNoTickets = status === 404 || status === 405 || (status === 200 && answer.error !== undefined)
    const given = answer.data && ("data" in answer.data ? answer.data.data : answer.data)
    if (given?.ticket || hasNoTickets) open(protocol, given?.ticket)
    else fail({ reason: "refused", status })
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
  return {
    scheduleSize({ cols, rows }: Size) {
      pending = { cols, rows }
      if (!last) send()
      else timer ??= setTimeout(send, SIZE_MS)
    },
    stop: () => clearTimeout(timer),
  }
}
