import { createEffect, createRoot, onCleanup } from "solid-js"

/** Settles when the condition holds, at the latest after the time. */
export const until = (condition: () => boolean, limit: number): Promise<void> =>
  new Promise((resolve) =>
    createRoot((dispose) => {
      const timer = setTimeout(dispose, limit)
      onCleanup(() => {
        clearTimeout(timer)
        resolve()
      })
      createEffect(() => condition() && queueMicrotask(dispose))
    }),
  )
