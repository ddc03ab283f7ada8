// Lists that are kept in order, so that every event finds its entry at once.

/** By character codes. */
export const cmp = (a: string, b: string): -1 | 0 | 1 => (a < b ? -1 : a > b ? 1 : 0)

export const Binary = {
  /** Where the entry is, or where it would have to be. */
  search<Item>(list: ReadonlyArray<Item>, id: string, key: (item: Item) => string): { found: boolean; index: number } {
    let low = 0
    let high = list.length
    while (low < high) {
      const middle = (low + high) >>> 1
      if (key(list[middle]!) < id) low = middle + 1
      else high = middle
    }
    return { found: low < list.length && key(list[low]!) === id, index: low }
  },

  /** Puts the item into the list. */
  insert<Item>(list: Item[], item: Item, key: (item: Item) => string): Item[] {
    list.splice(Binary.search(list, key(item), key).index, 0, item)
    return list
  },
}

export const idOf = ({ id }: { readonly id: string }): string => id
export const byID = (a: { readonly id: string }, b: { readonly id: string }) => cmp(a.id, b.id)

interface Timed {
  readonly id: string
  readonly time: { readonly created: number }
}
/** What a conversation is ordered by: the time, then the id. Times of this era all have 13 digits. */
export const messageKey = ({ time, id }: Timed): string => `${time.created}${id}`
export const compareMessages = (a: Timed, b: Timed) => cmp(messageKey(a), messageKey(b))
