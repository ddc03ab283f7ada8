/** No proxy stands between us and this computer. */
export const ensureLoopbackNoProxy = (env: Record<string, string | undefined>): void => {
  for (const name of ["NO_PROXY", "no_proxy"]) {
    const list = (env[name] ?? "").split(",").flatMap((entry) => entry.trim() || [])
    for (const host of ["127.0.0.1", "localhost", "::1"])
      if (!list.some((entry) => entry.toLowerCase() === host)) list.push(host)
    env[name] = list.join(",")
  }
}
