// Some networks do not let the service's main addresses through. Its mirrors then stand in, for the rest of the
// process's life.
import { env, PROBE_TIMEOUT_MS } from "./protocol.ts"
import { chain, type Fetch, isCertificateCheck } from "./network.ts"

export const REDIRECTS: ReadonlyArray<number> = [301, 302, 303, 307, 308]

const mirrored = new Map<string, string>()
export const adoptMirror = (origin: string, mirror: string) => void mirrored.set(origin, mirror)

export const originOf = (url: string | URL) => URL.parse(String(url))?.origin

const at = (origin: string, url: string | URL) => {
  const { pathname, search, hash } = new URL(url)
  return origin + pathname + search + hash
}

/** The address to use on the wire. */
export const transportUrl = (url: string | URL) => {
  const mirror = mirrored.get(new URL(url).origin)
  return mirror ? at(mirror, url) : String(url)
}

export const mirrorOf = (origin: string) => {
  const { web, mirror, api, apiMirror } = env()
  const other = origin === new URL(web).origin ? mirror : origin === new URL(api).origin ? apiMirror : undefined
  return other === origin ? undefined : other
}

/** Where a redirect may lead: to the mirror, with the same question. */
export const mirrorHop = (url: string | URL, status: number, location: string | null, method: string) => {
  if (!location || !URL.canParse(location, String(url))) return undefined
  const from = new URL(url)
  const to = new URL(location, url)
  const same = to.pathname === from.pathname && to.search === from.search && !to.username && !to.password
  const keepsMethod = status === 307 || status === 308 || method === "GET"
  return same && keepsMethod && to.origin === mirrorOf(from.origin) ? to.href : undefined
}

const isTlsFailure = ({ code, message }: Readonly<Record<string, unknown>>) =>
  (typeof code === "string" && /^(ERR_TLS|ERR_SSL|EPROTO|CERT_|HOSTNAME_MISMATCH)/.test(code)) ||
  (typeof message === "string" && message.includes("before secure TLS connection"))

/**
 * Whether the mirror may be asked after this failure. What changes something must not arrive twice (a refresh token
 * counts once, a model's step is paid), so then it must be certain that nothing was sent.
 */
export const isMirrorFallbackError = (failure: unknown, method: string) =>
  method === "GET" ||
  isCertificateCheck(failure) ||
  chain(failure).some(
    (link) =>
      link.syscall === "connect" ||
      link.syscall === "getaddrinfo" ||
      link.code === "UND_ERR_CONNECT_TIMEOUT" ||
      isTlsFailure(link),
  )

/** One request, at the main address or, when that one cannot be reached, at its mirror. */
export const fetchWithMirror = async (
  fetch: Fetch,
  url: string,
  init: RequestInit & { method: string },
): Promise<{ response: Response; fromMirror: boolean }> => {
  const { origin } = new URL(url)
  const mirror = mirrorOf(origin)
  const direct = { ...init, redirect: "manual" as const }
  if (!mirror) return { response: await fetch(url, direct), fromMirror: false }
  // a connection that opens and then says nothing: only a question that may be asked twice is cut short for it
  const probe = new AbortController()
  const timer = init.method === "GET" ? setTimeout(() => probe.abort(), PROBE_TIMEOUT_MS) : undefined
  const signal = AbortSignal.any([probe.signal, ...(init.signal ? [init.signal] : [])])
  try {
    return { response: await fetch(url, { ...direct, signal }), fromMirror: false }
  } catch (failure) {
    if (init.signal?.aborted || !isMirrorFallbackError(failure, init.method)) throw failure
  } finally {
    clearTimeout(timer)
  }
  const response = await fetch(at(mirror, url), direct)
  adoptMirror(origin, mirror)
  return { response, fromMirror: true }
}
