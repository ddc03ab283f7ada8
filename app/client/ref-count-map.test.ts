import { createRoot, onCleanup } from "solid-js"
import { expect, test } from "vitest"
import { createRefCountMap } from "./ref-count-map.ts"

test("an item outlives its first user and ends with the last", () => {
  const ended: string[] = []
  createRoot(() => {
    const acquire = createRefCountMap(
      (key: string) => {
        onCleanup(() => ended.push(`end ${key}`))
        return { key }
      },
      (id) => ended.push(`remove ${id}`),
      (key) => key.toLowerCase(),
    )
    const hold = (key: string) => createRoot((leave) => ({ item: acquire(key), leave }))
    const [first, second] = [hold("A"), hold("a")]
    expect(second.item).toBe(first.item)
    first.leave()
    expect(ended).toEqual([])
    second.leave()
    expect(ended).toEqual(["remove a", "end A"])
    expect(hold("A").item).not.toBe(first.item)
  })
})
