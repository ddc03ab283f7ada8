/** For `onPointerEnter`: a text that is cut shows whole while the pointer rests on it. */
export const titleIfCut =
  (text: () => string | undefined) =>
  ({ currentTarget }: { currentTarget: HTMLElement }): void => {
    const lines = [currentTarget, ...currentTarget.querySelectorAll<HTMLElement>("span")]
    const isCut = lines.some(({ scrollWidth, clientWidth }) => clientWidth > 0 && scrollWidth > clientWidth)
    currentTarget.title = (isCut && text()) || ""
  }
