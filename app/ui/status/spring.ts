import { attachFollow, motionValue } from "motion"
import { createEffect, createSignal, on, onCleanup, untrack } from "solid-js"

interface SpringOptions {
  /** In seconds. */
  visualDuration?: number
  /** 0 for none. */
  bounce?: number
  stiffness?: number
  damping?: number
  mass?: number
  velocity?: number
}

const fields = ["visualDuration", "bounce", "stiffness", "damping", "mass", "velocity"] as const

/**
 * A number that follows `target` with a spring. It jumps when `snapKey` changes, and for users who want no motion.
 */
export const useSpring = (
  target: () => number,
  options?: SpringOptions | (() => SpringOptions | undefined),
  snapKey?: () => unknown,
): (() => number) => {
  const read = () => (typeof options === "function" ? options() : options)
  const start = untrack(target)
  const source = motionValue(start)
  const spring = motionValue(start)
  const [value, setValue] = createSignal(start)
  let current = untrack(read)
  const follow = () => attachFollow(spring, source, { type: "spring", ...current })
  let stop = follow()
  const unlisten = spring.on("change", (next) => void setValue(next))
  const still = window.matchMedia("(prefers-reduced-motion: reduce)")

  const jump = (to: number) => {
    stop()
    source.jump(to)
    spring.jump(to)
    stop = follow()
    setValue(to)
  }

  createEffect(
    on([target, () => snapKey?.()], ([to, snap], before) => {
      if (!before) return
      if (snap !== before[1] || still.matches) jump(to)
      else source.set(to)
    }),
  )

  createEffect(() => {
    const next = read()
    if (!next || fields.every((field) => next[field] === current?.[field])) return
    current = next
    stop()
    stop = follow()
    setValue(spring.get())
  })

  onCleanup(() => {
    unlisten()
    stop()
    source.destroy()
    spring.destroy()
  })
  return value
}
