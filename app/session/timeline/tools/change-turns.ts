import { createSignal, onCleanup, type Accessor } from "solid-js"

/** Lets those who ask begin one after the other, one in each frame, so that many of them never stop the page. */
export const createTurns = (): (() => Accessor<boolean>) => {
  const waiting = new Set<() => void>()
  let frame = 0
  const next = () => {
    const [first] = waiting
    frame = first ? requestAnimationFrame(next) : 0
    if (first && waiting.delete(first)) first()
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
