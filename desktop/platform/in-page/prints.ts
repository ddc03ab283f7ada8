/** Tells when a page wants to be printed. Goes to the page as text, into a world of our own. */
export const watchPrints = (page: any, tell: (nothing: string) => void) =>
  page.addEventListener("corvanePrint", () => tell(""))

/** The hidden browser would open a dialog that nobody sees, and wait for it. This one goes into the page's own world. */
export const tellPrints = (page: any) => {
  const { CustomEvent } = page
  page.print = () => void page.dispatchEvent(new CustomEvent("corvanePrint"))
}
