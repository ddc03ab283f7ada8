/** Tells that the user has entered something, once a document. Goes to the page as text, into a world of our own. */
export const watchEntries = (page: any, tell: (nothing: string) => void) => {
  const onInput = (event: any) => {
    if (!event.isTrusted) return
    page.removeEventListener("input", onInput, true)
    tell("")
  }
  page.addEventListener("input", onInput, true)
}
