import { createMemo, For, type Accessor, type JSX } from "solid-js"

/**
 * A list whose rows stay the same elements for as long as their keys do, so that neither a press nor the focus is lost
 * when a record is replaced. A row that is leaving keeps its last record.
 */
export const Keyed = <Item,>(props: {
  each: ReadonlyArray<Item>
  by: (item: Item) => string
  children: (item: Accessor<Item>, index: Accessor<number>) => JSX.Element
}) => {
  const items = createMemo(() => new Map(props.each.map((item) => [props.by(item), item])))
  return (
    <For each={[...items().keys()]}>
      {(key, index) => {
        const item = createMemo<Item>((last) => items().get(key) ?? last!)
        // oxlint-disable-next-line solid/reactivity -- the row reads them
        return props.children(item, index)
      }}
    </For>
  )
}
