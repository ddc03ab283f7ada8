// If a connection is lost silently, such as a VPN's, or a tunnel's after a sleep, its requests fail only after many
// minutes. Until then, nothing would be loaded, and the browser, which opens only six connections to a server, might not
// even open a new one.

/** `sendAgain` repeats the reads that the server hasn't begun to answer. Their callers don't notice. */
export const createLostReads = (
  send: typeof fetch,
): { readonly fetch: typeof fetch; readonly sendAgain: () => void } => {
  const unanswered = new Set<AbortController>()
  return {
    async fetch(input, init) {
      if (init?.method !== "GET") return send(input, init)
      for (;;) {
        const attempt = new AbortController()
        const signal = init.signal ? AbortSignal.any([init.signal, attempt.signal]) : attempt.signal
        unanswered.add(attempt)
        try {
          return await send(input, { ...init, signal })
        } catch (error) {
          if (init.signal?.aborted || !attempt.signal.aborted) throw error
        } finally {
          unanswered.delete(attempt)
        }
      }
    },

    sendAgain: () => unanswered.forEach((attempt) => attempt.abort()),
  }
}
