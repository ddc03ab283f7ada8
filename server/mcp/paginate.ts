import { MAX_LIST_PAGES } from "./settings.ts"

/** All items of a list that comes in pages. `fetchPage` gets the parameters of its request. */
export const paginate = async <Page extends { readonly nextCursor?: string | undefined }, Item>(
  fetchPage: (params: { cursor: string } | undefined) => Promise<Page>,
  itemsOf: (page: Page) => ReadonlyArray<Item>,
): Promise<Item[]> => {
  const pages: Array<ReadonlyArray<Item>> = []
  const seen = new Set<string>()
  let cursor: string | undefined
  while (pages.length < MAX_LIST_PAGES) {
    const page = await fetchPage(cursor === undefined ? undefined : { cursor })
    pages.push(itemsOf(page))
    cursor = page.nextCursor
    if (cursor === undefined) return pages.flat()
    if (seen.has(cursor)) throw new Error(`MCP list returned duplicate cursor: ${cursor}`)
    seen.add(cursor)
  }
  throw new Error(`MCP list exceeded ${MAX_LIST_PAGES} pages`)
}
