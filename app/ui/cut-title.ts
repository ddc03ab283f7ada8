/** For a text that may be cut: it shows whole while the pointer, which has just come, rests on it. */
export const titleIfCut = (element: HTMLElement, text: string | undefined): void => {
  const lines = [element, ...element.querySelectorAll<HTMLElement>("span, small, bdi")]
  const isCut = lines.some(({ scrollWidth, clientWidth }) => clientWidth > 0 && scrollWidth > clientWidth)
  element.title = (isCut && text) || ""
}
