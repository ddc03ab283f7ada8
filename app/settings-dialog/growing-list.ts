import { createEffect, createSignal, onCleanup, type Accessor } from "solid-js"
import { rowsPerFrame } from "./settings.ts"

/** The first items at once, the others frame by frame: a page with thousands of rows opens without a pause. */
export const createGrowingList = <Item>(items: Accessor<ReadonlyArray<Item>>): Accessor<Item[]> => {
  const [count, setCount] = createSignal(rowsPerFrame)
  createEffect(() => {
    if (count() >= items().length) return
    const frame = requestAnimationFrame(() => setCount((drawn) => drawn + rowsPerFrame))
    onCleanup(() => cancelAnimationFrame(frame))
  })
  return () => items().slice(0, count())
}
