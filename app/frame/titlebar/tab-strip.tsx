import { createEffect, createMemo, createSignal, on, untrack, type JSX } from "solid-js"
import { createStore } from "solid-js/store"
import { useCommand } from "../../settings/command.tsx"
import { tabHref, tabKey, type Tab } from "../../state/tabs/list.ts"
import { Keyed } from "../../ui/keyed.tsx"
import { createSortableItem, createSortableList } from "../../ui/layout/sortable.ts"
import { SessionTabEntry } from "./session-tab.tsx"
import { canStartTabDrag, createOverflow, DraftTabItem, isTabCloseTarget, type TabItemProps } from "./tab-item.tsx"
import { adjacentTabKey, mergeVisibleTabOrder } from "./tab-order.ts"
import "./tab-strip.css"

interface StripProps {
  tabs: ReadonlyArray<Tab>
  current: Tab | undefined
  onNavigate: (tab: Tab) => void
  onClose: (tab: Tab) => void
  /** With the keys of all tabs. */
  onReorder: (keys: string[]) => void
}

const hiddenCommand = { category: "tab", title: "", hidden: true }

/** The window's tabs in a row that scrolls. A session's tab shows once there is a title for it. */
export const TitlebarTabStrip = (props: StripProps) => {
  const command = useCommand()
  const [visibility, setVisibility] = createStore<Record<string, boolean | undefined>>({})
  const visibleKeys = createMemo(() =>
    props.tabs.filter((tab) => tab.type === "draft" || visibility[tabKey(tab)]).map(tabKey),
  )
  const currentKey = createMemo(() => props.current && tabKey(props.current))
  let scroller!: HTMLDivElement
  let list!: HTMLDivElement
  const overflows = createOverflow(() => scroller, visibleKeys)

  const select = (key: string | undefined) => {
    const tab = props.tabs.find((tab) => tabKey(tab) === key)
    if (tab) props.onNavigate(tab)
  }
  const sorting = createSortableList({
    axis: "x",
    container: () => list,
    keyboard: false,
    ignores: ({ pointerType }, target) =>
      !canStartTabDrag(pointerType) || isTabCloseTarget(target) || target.closest('[contenteditable="true"]') !== null,
    onStart: select,
    onMove(key, index) {
      const moved = visibleKeys()
        .filter((other) => other !== key)
        .toSpliced(index, 0, key)
      props.onReorder(mergeVisibleTabOrder(props.tabs.map(tabKey), visibleKeys(), moved))
    },
  })

  const cycle = (offset: number) => ({
    ...hiddenCommand,
    repeats: true,
    onSelect: () => select(adjacentTabKey(visibleKeys(), currentKey(), offset)),
  })
  command.register("titlebar-tab-cycle", () => [
    { ...cycle(-1), id: "tab.prev", keybind: "mod+option+ArrowLeft,ctrl+shift+tab" },
    { ...cycle(1), id: "tab.next", keybind: "mod+option+ArrowRight,ctrl+tab" },
  ])
  // oxlint-disable-next-line solid/reactivity -- the registry tracks it
  command.register(() =>
    visibleKeys()
      .slice(0, 9)
      .map((key, at) => ({
        ...hiddenCommand,
        id: `tab.${at + 1}`,
        keybind: `mod+${at + 1}`,
        onSelect: () => select(key),
      })),
  )

  /** A tab's sortable place. */
  const slotOf = (tab: Tab) => (Item: (props: TabItemProps) => JSX.Element) => {
    const key = tabKey(tab)
    const [element, setElement] = createSignal<HTMLElement>()
    const active = createMemo(() => currentKey() === key)
    createSortableItem(
      () => sorting,
      () => ({ id: key, index: Math.max(0, visibleKeys().indexOf(key)), element: element() }),
    )
    createEffect(
      on([active, overflows], () => active() && element()?.scrollIntoView({ block: "nearest", inline: "nearest" })),
    )
    return (
      <div ref={setElement} data-slot="titlebar-tab-slot" data-tab-key={key} data-active={active()}>
        <Item
          href={tabHref(tab)}
          active={active()}
          dragging={sorting.dragged() === key}
          onSelect={() => select(key)}
          onClose={() => props.onClose(tab)}
        />
      </div>
    )
  }

  return (
    <div ref={scroller} data-slot="titlebar-tabs-scroll">
      <div ref={list} data-slot="titlebar-tabs">
        <Keyed each={props.tabs} by={tabKey}>
          {(item) => {
            const tab = untrack(item)
            if (tab.type === "draft") return slotOf(tab)(DraftTabItem)
            return (
              <SessionTabEntry
                tab={tab}
                truncation={overflows()}
                onVisible={(visible) => setVisibility(tabKey(tab), visible)}
                slot={slotOf(tab)}
              />
            )
          }}
        </Keyed>
      </div>
    </div>
  )
}
