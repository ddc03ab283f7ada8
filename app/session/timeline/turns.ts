import { batch, createSignal, onCleanup, type Accessor } from "solid-js"

/** Lets those who ask begin one after the other, so many in each frame, so that many of them never stop the page. */
export const createTurns = (perFrame = 1): (() => Accessor<boolean>) => {
  const waiting = new Set<() => void>()
  let frame = 0
  const next = () => {
    const due = [...waiting].slice(0, perFrame)
    frame = due.length ? requestAnimationFrame(next) : 0
    batch(() => due.forEach((begin) => waiting.delete(begin) && begin()))
  }
  onCleanup(() => cancelAnimationFrame(frame))
  return () => {
    const [isDue, setDue] = createSignal(false)
    const begin = () => void setDue(true)
    waiting.add(begin)
    frame ||= requestAnimationFrame(next)
    onCleanup(() => waiting.delete(begin))
    return isDue
  }
}
