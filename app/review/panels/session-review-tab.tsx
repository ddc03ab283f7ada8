import { makeEventListener } from "@solid-primitives/event-listener"
import { createEffect, on, onCleanup, type Accessor } from "solid-js"
import { useLayout } from "../../state/layout.ts"
import type { SessionView } from "../../state/session-view.ts"
import { useReadFile } from "./reviewed-file.ts"
import { SessionReview, type SessionReviewProps } from "./session-review.tsx"

interface SessionReviewTabProps extends SessionReviewProps {
  view: Accessor<SessionView>
  /** Gets nothing when the tab goes. */
  onScrollRef?: (viewport: HTMLElement | undefined) => void
}

/**
 * The narrow review with the session's open files and its place in them. The list grows while its diffs are drawn,
 * so the place is sought again after each, until the user does something.
 */
export const SessionReviewTab = (props: SessionReviewTabProps) => {
  const layout = useLayout()
  const readFile = useReadFile("session-review")
  let viewport: HTMLElement | undefined
  let frame = 0
  let hasInteracted = false
  /** Where the last restore has left the view: its scroll event isn't the user's. */
  let restored: number | undefined
  const isShown = () => layout.ready() && Boolean(viewport?.clientHeight)

  const restore = () => {
    frame = 0
    const saved = props.view().scroll("review")
    if (!viewport || !saved || hasInteracted || !isShown()) return
    const before = viewport.scrollTop
    viewport.scrollTo(saved.x, saved.y)
    if (viewport.scrollTop !== before) restored = viewport.scrollTop
  }
  const queueRestore = () => void (frame ||= requestAnimationFrame(restore))
  const onScroll = () => {
    const isEcho = restored === viewport!.scrollTop
    restored = undefined
    // a list that shrinks, as when a placeholder gives way to a diff that isn't drawn yet, pulls the view up
    const isAtEnd = viewport!.scrollTop >= viewport!.scrollHeight - viewport!.clientHeight - 1
    const isPulled = !hasInteracted && isAtEnd && viewport!.scrollTop < (props.view().scroll("review")?.y ?? 0)
    if (isEcho || isPulled) return
    hasInteracted = true
    if (isShown()) props.view().setScroll("review", { x: viewport!.scrollLeft, y: viewport!.scrollTop })
  }
  const attach = (element: HTMLElement) => {
    viewport = element
    for (const type of ["wheel", "pointerdown", "touchstart", "keydown"] as const)
      makeEventListener(element, type, () => (hasInteracted = true), { capture: true, passive: true })
    props.onScrollRef?.(element)
  }
  createEffect(on([() => props.diffs.length, () => props.diffStyle, layout.ready], queueRestore))
  onCleanup(() => {
    cancelAnimationFrame(frame)
    props.onScrollRef?.(undefined)
  })

  return (
    <SessionReview
      {...props}
      open={props.view().review.open()}
      onOpenChange={(open) => props.view().review.setOpen(open)}
      readFile={readFile}
      scrollRef={attach}
      onScroll={onScroll}
      onDiffRendered={queueRestore}
    />
  )
}
