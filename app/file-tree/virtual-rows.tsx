import { defaultRangeExtractor, type Range } from "@tanstack/virtual-core"
import { createEffect, createMemo, createSignal, For, onCleanup, onMount, type JSX } from "solid-js"
import { marks } from "../ui/icons/marks.ts"
import { createVirtualizer } from "../ui/virtual.ts"
import { ROW_GAP, ROW_HEIGHT, ROW_OVERSCAN } from "./settings.ts"

/** The rows in sight of the nearest scroll view, and the one with the focus. */
export const VirtualRows = (props: {
  /** One for each row. */
  keys: readonly string[]
  /** The row that is brought into sight, once, as soon as it is there. */
  reveal: string | undefined
  id?: string | undefined
  role?: "listbox" | undefined
  children: (key: string) => JSX.Element
}) => {
  let list!: HTMLDivElement
  const [viewport, setViewport] = createSignal<HTMLElement | null>(null)
  const [focused, setFocused] = createSignal<string>()
  onMount(() => {
    // it may be made before it has its place in the page
    const observer = new ResizeObserver(() => setViewport(list.closest<HTMLElement>(marks.scrollViewport)))
    observer.observe(list)
    onCleanup(() => observer.disconnect())
  })
  const getItemKey = createMemo(() => {
    const { keys } = props
    return (index: number) => keys[index]!
  })
  const { core, items, totalSize } = createVirtualizer<HTMLElement, HTMLElement>({
    get count() {
      return props.keys.length
    },
    get getItemKey() {
      return getItemKey()
    },
    /* oxlint-disable solid/reactivity -- the virtualiser follows a new function, not what a function reads */
    get getScrollElement() {
      const element = viewport()
      return () => element
    },
    get rangeExtractor() {
      const index = focused() === undefined ? -1 : props.keys.indexOf(focused()!)
      return (range: Range) => {
        const inSight = defaultRangeExtractor(range)
        return index < 0 || inSight.includes(index) ? inSight : [...inSight, index].sort((a, b) => a - b)
      }
    },
    /* oxlint-enable solid/reactivity */
    estimateSize: () => ROW_HEIGHT,
    gap: ROW_GAP,
    overscan: ROW_OVERSCAN,
    initialRect: { width: 0, height: 600 },
  })

  let revealed: string | undefined
  createEffect(() => {
    const { reveal } = props
    if (reveal === undefined) revealed = undefined
    const index = reveal === revealed || !viewport() ? -1 : props.keys.indexOf(reveal!)
    if (index < 0) return
    revealed = reveal
    queueMicrotask(() => core.scrollToIndex(index, { align: "auto" }))
  })

  return (
    <div
      ref={list}
      data-component="file-tree-v2"
      id={props.id}
      role={props.role}
      translate="no"
      data-total-rows={props.keys.length}
      style={{ height: `${totalSize()}px` }}
    >
      <For each={items()}>
        {(item) => (
          <div
            role="presentation"
            style={{ top: `${item.start}px` }}
            onFocusIn={() => setFocused(item.key)}
            onFocusOut={() => queueMicrotask(() => list.contains(document.activeElement) || setFocused(undefined))}
          >
            {props.children(item.key)}
          </div>
        )}
      </For>
    </div>
  )
}
