// Keeps the reader's place while a viewer is drawn anew.
import type { LineAddress } from "../../ui/file-component.tsx"
import type { SelectedLineRange, Side } from "../../ui/line-range.ts"
import type { DrawnLine } from "./rows.ts"
import { addressOf, drawnLines } from "./shadow.ts"
import { scrollParent } from "./virtualizer.ts"

export interface Place {
  readonly line: DrawnLine
  /** From the top of the scrolling area. */
  readonly offset: number
  /** Somebody writes a note there. */
  readonly isWritten?: boolean
}

/**
 * The line of the note that is being written or the selected one, if it is in sight, else the first that is. Nothing
 * while the viewer's own top is in sight, unless somebody writes.
 */
export const placeOf = (
  host: HTMLElement,
  written: LineAddress | undefined,
  selection: SelectedLineRange | null,
): Place | undefined => {
  const view = scrollParent(host)?.getBoundingClientRect()
  if (!view) return undefined
  const inSight = [...drawnLines(host.shadowRoot!)]
    .map((element) => ({ line: addressOf(element), offset: element.getBoundingClientRect().top - view.top }))
    .filter(({ offset }) => offset >= 0 && offset < view.height)
  const find = (number: number | undefined, side: Side | undefined) =>
    inSight.find(({ line }) => line.lineNumber === number && line.side === (side ?? line.side))
  const place = written && find(written.lineNumber, written.side)
  if (place) return { ...place, isWritten: true }
  if (host.getBoundingClientRect().top >= view.top) return undefined
  return find(selection?.start, selection?.side) ?? inSight[0]
}
