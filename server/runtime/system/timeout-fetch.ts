// Time limits around the requests of every adapter, so that a provider that stalls fails instead of hanging a turn.
import { defaultChunkTimeout, defaultHeaderTimeout } from "../settings.ts"

/** The headers of an answer did not arrive in time. */
export class HeaderTimeoutError extends Error {
  override readonly name = "HeaderTimeoutError"
  readonly ms: number
  constructor(ms: number) {
    super(`The provider did not answer within ${ms / 1000} s`)
    this.ms = ms
  }
}

/** An answer broke off after it had begun. */
export class ResponseStreamError extends Error {
  override readonly name = "ResponseStreamError"
}

export interface TimeoutOptions {
  readonly fetch?: typeof fetch
  /** Milliseconds until the headers are here. */
  readonly headerTimeout?: number | false
  /** Milliseconds until the next piece of an event stream is here. */
  readonly chunkTimeout?: number | false
  /** Milliseconds for the whole request. */
  readonly timeout?: number | false
}

let client: Promise<typeof fetch> | undefined

/** Takes a moment at first: whoever sets time limits loads it before. */
export const loadClient = () =>
  (client ??= import("undici").then(({ EnvHttpProxyAgent, fetch }) => {
    const dispatcher = new EnvHttpProxyAgent({ headersTimeout: 0, bodyTimeout: 0 })
    return ((input: string, init: object) =>
      fetch(input, { ...init, dispatcher })) as unknown as typeof globalThis.fetch
  }))

/** Node's own client gives up after five minutes of silence, whatever the user has set. This one waits. */
export const patientFetch: typeof fetch = async (input, init) => (await loadClient())(input, init)

export const timeoutFetch = (options: TimeoutOptions): typeof fetch => {
  const { headerTimeout = defaultHeaderTimeout, chunkTimeout = defaultChunkTimeout, timeout } = options
  const transport = options.fetch ?? patientFetch
  return async (input, init = {}) => {
    const chunks = chunkTimeout && chunkTimeout > 0 ? new AbortController() : undefined
    const header = headerTimeout === false ? undefined : timeoutController(headerTimeout)
    const signals = [init.signal, chunks?.signal, header?.signal, timeout ? AbortSignal.timeout(timeout) : undefined]
    const given = signals.filter((signal) => signal != null)
    try {
      const response = await transport(input, { ...init, ...(given.length && { signal: AbortSignal.any(given) }) })
      return chunks && chunkTimeout ? wrapSSE(response, chunkTimeout, chunks) : response
    } finally {
      header?.clear()
    }
  }
}

export const timeoutController = (ms: number) => {
  const controller = new AbortController()
  const timer = setTimeout(() => controller.abort(new HeaderTimeoutError(ms)), ms)
  return { signal: controller.signal, clear: () => clearTimeout(timer) }
}

/** Only the provider's silence counts: a chunk that waits for a slow reader is not late. */
export const wrapSSE = (response: Response, limit: number, controller: AbortController): Response => {
  const { status, statusText, headers, body } = response
  if (!(limit > 0) || !body || !headers.get("content-type")?.includes("text/event-stream")) return response
  const reader = body.getReader()
  const read = async () => {
    const late = Promise.withResolvers<never>()
    const timer = setTimeout(() => {
      const error = new ResponseStreamError("SSE read timed out")
      late.reject(error)
      controller.abort(error)
      reader.cancel(error).catch(() => {})
    }, limit)
    try {
      return await Promise.race([reader.read(), late.promise])
    } finally {
      clearTimeout(timer)
    }
  }
  const limited = new ReadableStream<Uint8Array>(
    {
      async pull(stream) {
        const { done, value } = await read()
        if (done) stream.close()
        else stream.enqueue(value)
      },
      async cancel(reason) {
        controller.abort(reason)
        await reader.cancel(reason).catch(() => {})
      },
    },
    { highWaterMark: 0 }, // asks the provider only when the reader asks
  )
  return new Response(limited, { status, statusText, headers: new Headers(headers) })
}
