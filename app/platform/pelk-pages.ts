import { createRoot, createSignal, type Accessor } from "solid-js"
import { isReservedAddress, pelkEnvironment, pelkPages } from "../../contract/pelk.ts"
import { usePlatform, type Platform } from "./platform.ts"

type Pages = ReturnType<typeof pelkPages>
const found = new WeakMap<Platform, Accessor<Pages | undefined>>()

/**
 * The maker's pages in the browser. Nothing in a build that has no address for them: a link would lead nowhere, and an
 * invitation to sign in as well.
 */
export const usePelkPages = (): Accessor<Pages | undefined> => {
  const platform = usePlatform()
  const known = found.get(platform)
  if (known) return known
  const { pelkAddresses = async () => pelkEnvironment({}) } = platform
  const [pages, setPages] = createRoot(() => createSignal<Pages>())
  found.set(platform, pages)
  pelkAddresses().then(
    ({ web }) => isReservedAddress(web) || setPages(pelkPages(web)),
    () => {},
  )
  return pages
}
