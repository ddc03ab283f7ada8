/** When what has changed is on the screen. A hidden page draws nothing, and waits only for a moment. */
export const afterPaint = (): Promise<void> =>
  new Promise((resolve) => {
    const next = () => setTimeout(resolve)
    if (typeof requestAnimationFrame === "undefined" || document.hidden) next()
    else requestAnimationFrame(next)
  })
