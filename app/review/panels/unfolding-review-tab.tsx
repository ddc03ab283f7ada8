import { makeEventListener } from "@solid-primitives/event-listener"
import { createResizeObserver } from "@solid-primitives/resize-observer"
import { createEffect, on, onCleanup, type Accessor } from "solid-js"
import { useLayout } from "../../state/layout/layout.ts"
import type { SessionView } from "../../state/layout/session-view.ts"
import { useReadFile } from "./reviewed-file.ts"
import { SessionReview, type SessionReviewProps } from "./unfolding-review.tsx"

interface SessionReviewTabProps extends SessionReviewProps {
  view: Accessor<SessionView>
  /** The page is scrolling the list to a file. */
  isSeeking: boolean
  /** Gets nothing when the tab goes. */
  onScrollRef?: (viewport: HTMLElement | undefined) => void
}

/**
 * The narrow review with the session's open files and its place in them. The list grows and shrinks while its diffs
 * are drawn, and that scrolls it too: so the place is sought again after each change, until somebody wants another.
 */
export const SessionReviewTab = (props: SessionReviewTabProps) => {
  const layout = useLayout()
  const readFile = useReadFile("session-review")
  let viewport: HTMLElement | undefined
  let hasInteracted = false
  const isShown = () => layout.ready() && Boolean(viewport?.clientHeight)

  const restore = () => {
    const saved = props.view().scroll("review")
    if (saved && !hasInteracted && isShown()) viewport!.scrollTo(saved.x, saved.y)
  }
  const onScroll = () => {
    if (hasInteracted && isShown())
      props.view().setScroll("review", { x: viewport!.scrollLeft, y: viewport!.scrollTop })
  }
  const attach = (element: HTMLElement) => {
    viewport = element
    // the thumb lies beside the viewport
    for (const type of ["wheel", "pointerdown", "touchstart", "keydown", "focusin"] as const)
      makeEventListener(element.parentElement!, type, () => (hasInteracted = true), { capture: true, passive: true })
    createResizeObserver(element.firstElementChild as HTMLElement, restore)
    props.onScrollRef?.(element)
  }
  createEffect(() => (props.isSeeking || props.focusedComment) && (hasInteracted = true))
  createEffect(on(layout.ready, restore, { defer: true }))
  onCleanup(() => props.onScrollRef?.(undefined))

  return (
    <SessionReview
      {...props}
      open={props.view().review.open()}
      onOpenChange={(open) => props.view().review.setOpen(open)}
      readFile={readFile}
      scrollRef={attach}
      onScroll={onScroll}
    />
  )
}
