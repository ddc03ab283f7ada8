// What main process and server host both set up before they speak to anybody.
import http from "node:http"
import tls from "node:tls"

/** No proxy stands between us and this computer. */
export const ensureLoopbackNoProxy = (env: NodeJS.ProcessEnv = process.env): void => {
  for (const name of ["NO_PROXY", "no_proxy"]) {
    const list = (env[name] ?? "").split(",").flatMap((entry) => entry.trim() || [])
    for (const host of ["127.0.0.1", "localhost", "::1"])
      if (!list.some((entry) => entry.toLowerCase() === host)) list.push(host)
    env[name] = list.join(",")
  }
}

let restoreProxy: (() => void) | undefined

/** Sends the requests of this process through the proxies that its environment names by now. */
export const useEnvProxy = (): void => {
  restoreProxy?.()
  restoreProxy = http.setGlobalProxyFromEnv()
}

/** Trusts what the system trusts. */
export const useSystemCertificates = (): void =>
  tls.setDefaultCACertificates([...new Set([...tls.getCACertificates("bundled"), ...tls.getCACertificates("system")])])
