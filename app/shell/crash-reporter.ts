import { build } from "../../contract/build.ts"

/** Reports of the page's errors go to the address in the build record. Without one there are none. */
export const crashReporter = {
  enabled: build.addresses.reports !== "",
  report(error: unknown): void {
    if (!crashReporter.enabled) return
    const text = error instanceof Error ? (error.stack ?? error.message) : String(error)
    const body = JSON.stringify({ version: build.version, channel: build.channel, error: text })
    void fetch(build.addresses.reports, { method: "POST", body, keepalive: true }).catch(() => {})
  },
}
