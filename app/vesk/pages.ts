import { createSignal, type Accessor } from "solid-js"
import { isReservedAddress, pelkEnvironment, pelkPages } from "../../contract/pelk.ts"
import { usePlatform } from "../platform/platform.ts"

/** The maker's pages in the browser. Nothing in a build that has no address for them: a link would lead nowhere. */
export const usePelkPages = (): Accessor<ReturnType<typeof pelkPages> | undefined> => {
  const { pelkAddresses = async () => pelkEnvironment({}) } = usePlatform()
  const [pages, setPages] = createSignal<ReturnType<typeof pelkPages>>()
  pelkAddresses().then(
    ({ web }) => isReservedAddress(web) || setPages(pelkPages(web)),
    () => {},
  )
  return pages
}
