import { createRoot, getOwner, onCleanup } from "solid-js"

/**
 * Items shared by their users: each call of the result holds the key's item until the calling owner is cleaned up. With
 * the last one to leave the item ends, and what was set up while it was made. Keys with the same `identity` share one.
 */
export const createRefCountMap = <Key, Item, Identity = Key>(
  create: (key: Key) => Item,
  remove?: (identity: Identity) => void,
  identity: (key: Key) => Identity = (key) => key as unknown as Identity,
) => {
  // the map's owner and not the first user: the item outlives that one
  const surroundings = getOwner()
  const items = new Map<Identity, { readonly item: Item; readonly end: () => void; count: number }>()
  const make = (key: Key) => createRoot((end) => ({ item: create(key), end, count: 0 }), surroundings)
  return (key: Key): Item => {
    const id = identity(key)
    const entry = items.get(id) ?? make(key)
    items.set(id, entry)
    entry.count++
    onCleanup(() => {
      if (--entry.count) return
      items.delete(id)
      remove?.(id)
      entry.end()
    })
    return entry.item
  }
}
