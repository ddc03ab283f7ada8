import { createSignal, type Accessor } from "solid-js"
import { BOTTOM_THRESHOLD } from "../settings.ts"

type Scroller = Pick<HTMLElement, "scrollTop" | "scrollHeight" | "clientHeight">

export const distanceFromEnd = ({ scrollHeight, clientHeight, scrollTop }: Scroller) =>
  scrollHeight - clientHeight - scrollTop
export const isScrollable = ({ scrollHeight, clientHeight }: Scroller) => scrollHeight - clientHeight > 1

/** Whether the user has taken the view away from its end. It only decides: the timeline does the scrolling. */
export const createAutoScroll = (scroller: Accessor<Scroller | undefined>) => {
  const [userScrolled, setUserScrolled] = createSignal(false)
  let lastTop = 0
  /** Nothing can be paused while everything is in view. */
  const pause = () => {
    const element = scroller()
    if (element) setUserScrolled(isScrollable(element))
  }
  return {
    userScrolled,
    pause,
    /** For what is about to grow beyond the view. */
    leave: () => void setUserScrolled(true),
    resume: () => void setUserScrolled(false),
    /** For every scroll event. Gives whether the user has come to the end with it. */
    handleScroll(isByUser: boolean): boolean {
      const element = scroller()
      if (!element) return false
      const isUpward = element.scrollTop < lastTop
      lastTop = element.scrollTop
      if (!isByUser) return false
      const isAtEnd = distanceFromEnd(element) < BOTTOM_THRESHOLD
      // the first pixels of a glide upward still lie near the end, and must not bring the following back
      if (isUpward && !isAtEnd) pause()
      if (isUpward || !isAtEnd) return false
      setUserScrolled(false)
      return true
    },
    /** For a click: who has selected something wants to go on seeing it. */
    handleInteraction() {
      if (getSelection()?.toString()) pause()
    },
    handleResize() {
      const element = scroller()
      if (element && !isScrollable(element)) setUserScrolled(false)
    },
  }
}
