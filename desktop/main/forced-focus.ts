// For the debug bar: shows every control of a page as if it had the focus.
import type { Page } from "../platform/types.ts"

const focusable = "a[href], button, input, select, textarea, summary, [tabindex], [contenteditable]"
const forced = new WeakMap<Page, Set<number>>()
const attachedByUs = new WeakSet<Page>()

export const setForcedFocus = async (page: Page, enabled: boolean): Promise<void> => {
  const { protocol } = page
  const force = (nodes: Iterable<number>, forcedPseudoClasses: string[]) =>
    Promise.allSettled(
      Array.from(nodes, (nodeId) => protocol.send("CSS.forcePseudoState", { nodeId, forcedPseudoClasses })),
    )
  const forget = () => {
    forced.delete(page)
    attachedByUs.delete(page)
  }

  if (!protocol.attached()) {
    if (!enabled) return forget()
    protocol.attach()
    attachedByUs.add(page)
    const off = protocol.onDetach(() => {
      off()
      forget()
    })
  }

  if (!enabled) {
    await force(forced.get(page) ?? [], [])
    forced.delete(page)
    if (attachedByUs.has(page)) protocol.detach()
    return
  }

  await protocol.send("DOM.enable")
  await protocol.send("CSS.enable")
  const { root } = (await protocol.send("DOM.getDocument", { depth: -1, pierce: true })) as { root: { nodeId: number } }
  const { nodeIds } = (await protocol.send("DOM.querySelectorAll", { nodeId: root.nodeId, selector: focusable })) as {
    nodeIds: number[]
  }
  forced.set(page, new Set([...(forced.get(page) ?? []), ...nodeIds]))
  await force(nodeIds, ["focus", "focus-visible"])
}
