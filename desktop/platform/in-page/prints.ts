/** Tells when a page, or the user by the keys for it, wants to print. Goes to the page as text, into a world of our own. */
export const watchPrints = (page: any, tell: (nothing: string) => void) => {
  page.addEventListener("corvanePrint", () => tell(""))
  const isMac = /^mac/i.test(page.navigator.platform)
  const onKey = (event: any) => {
    if (!event.isTrusted || event.repeat || event.code !== "KeyP" || !(isMac ? event.metaKey : event.ctrlKey)) return
    page.setTimeout(() => event.defaultPrevented || tell("")) // the page may have another use for them
  }
  page.addEventListener("keydown", onKey, true)
}

/** The hidden browser would open a dialog that nobody sees, and wait for it. This one goes into the page's own world. */
export const tellPrints = (page: any) => {
  const { CustomEvent } = page
  page.print = () => void page.dispatchEvent(new CustomEvent("corvanePrint"))
}
