// The references that the configuration names.
import { dirname, join, resolve } from "node:path"
import type { ReferenceSource } from "../../../contract/reference.ts"
import type { ConfigEntry } from "../config/config-v2.ts"

/** A name is written behind "@" in a prompt, and a path may follow it. */
const isValidName = (name: string) => /^[^\s/\\`,@]+$/.test(name)
const isLocal = (text: string) => /^([.~/\\]|[A-Za-z]:[\\/])/.test(text)

/** A later document's name replaces an earlier one. */
export const addConfiguredReferences = (
  draft: { readonly add: (name: string, source: ReferenceSource) => void },
  entries: ReadonlyArray<ConfigEntry>,
  { directory, home }: { readonly directory: string; readonly home: string },
): void => {
  for (const entry of entries) {
    if (entry.type !== "document") continue
    const base = entry.path === undefined ? directory : dirname(entry.path)
    const absolute = (path: string) => (/^~([\\/]|$)/.test(path) ? join(home, path.slice(1)) : resolve(base, path))
    for (const [name, value] of Object.entries(entry.info.references ?? {})) {
      if (!isValidName(name)) continue
      const { path, repository, branch, description, hidden }: Exclude<typeof value, string> =
        typeof value !== "string" ? value : isLocal(value) ? { path: value } : { repository: value }
      const shown = { ...(description !== undefined && { description }), ...(hidden !== undefined && { hidden }) }
      if (path !== undefined) draft.add(name, { type: "local", path: absolute(path), ...shown })
      else if (repository !== undefined)
        draft.add(name, { type: "git", repository, ...(branch !== undefined && { branch }), ...shown })
    }
  }
}
