// Left alone, Node follows neither the proxies that the user's environment names nor the certificates of the system.
import http from "node:http"
import tls from "node:tls"
import { ensureLoopbackNoProxy } from "../../../contract/loopback.ts"

/** Beside those that come with Node, and the user's own in NODE_EXTRA_CA_CERTS. */
const trustSystem = () =>
  tls.setDefaultCACertificates([...new Set([...tls.getCACertificates("default"), ...tls.getCACertificates("system")])])

/** For a process that is the server. */
export const useSystemNetwork = (): void => {
  ensureLoopbackNoProxy(process.env)
  for (const [what, set] of [
    ["system certificates", trustSystem],
    ["proxy environment", () => http.setGlobalProxyFromEnv()],
  ] as const)
    try {
      set()
    } catch (error) {
      console.warn(`failed to load ${what}`, error)
    }
}
