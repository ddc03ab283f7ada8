// When a turn ends its steps fold and its result appears. The rows then glide to their new places: they hold what the
// user is reading.
import { GLIDE_WINDOW_MS } from "./settings.ts"

export const createGlide = (content: () => HTMLElement | undefined) => {
  /** Where the rows stood in the last frame, by key, without their own movement. */
  let last: Map<string, number> | undefined
  let running: Animation[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  const rows = () => [...(content()?.querySelectorAll<HTMLElement>(":scope > [data-timeline-key]") ?? [])]
  const topsOf = (rows: HTMLElement[]) =>
    new Map(rows.map((row) => [row.dataset.timelineKey!, row.getBoundingClientRect().top]))

  return {
    /** Before the first change. */
    begin() {
      last = topsOf(rows())
      clearTimeout(timer)
      timer = setTimeout(() => (last = undefined), GLIDE_WINDOW_MS)
    },
    /** After each change, before it is painted. */
    go() {
      const root = content()
      if (!last || !root) return
      const style = getComputedStyle(root)
      const time = style.getPropertyValue("--time-panel") // the build may write it in seconds
      const duration = parseFloat(time) * (time.endsWith("ms") ? 1 : 1000)
      if (!duration) return
      const shown = rows()
      const moving = topsOf(shown)
      for (const animation of running) animation.cancel()
      const now = topsOf(shown)
      const easing = style.getPropertyValue("--ease").trim()
      let shift = 0 // what is new comes along with the row above it
      running = shown.flatMap((row) => {
        const key = row.dataset.timelineKey!
        const before = last!.get(key)
        if (before !== undefined) shift = before + moving.get(key)! - 2 * now.get(key)!
        const keyframes = { translate: [`0 ${shift}px`, "0 0"] }
        return Math.abs(shift) < 1 ? [] : row.animate(keyframes, { duration, easing })
      })
      last = now
    },
  }
}
