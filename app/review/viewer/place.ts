// Keeps the reader's place while a viewer is drawn anew.
import type { SelectedLineRange } from "../../ui/line-range.ts"
import { addressOf, drawnLines, type DrawnLine } from "./shadow.ts"
import { scrollParent } from "./virtualizer.ts"

export interface Place {
  readonly line: DrawnLine
  /** From the top of the scrolling area. */
  readonly offset: number
}

/** The selected line if it is in sight, else the first that is. Nothing while the viewer's own top is in sight. */
export const placeOf = (host: HTMLElement, selection: SelectedLineRange | null): Place | undefined => {
  const view = scrollParent(host)?.getBoundingClientRect()
  if (!view || host.getBoundingClientRect().top >= view.top) return undefined
  const inSight = [...drawnLines(host.shadowRoot!)]
    .map((element) => ({ line: addressOf(element), offset: element.getBoundingClientRect().top - view.top }))
    .filter(({ offset }) => offset >= 0 && offset < view.height)
  const isSelected = ({ line }: Place) =>
    line.lineNumber === selection?.start && line.side === (selection.side ?? line.side)
  return inSight.find(isSelected) ?? inSight[0]
}
