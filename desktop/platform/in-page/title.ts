/** Tells the title of a page and its changes. Goes to the page as text, into a world of our own. */
export const watchTitle = (page: any, tell: (title: string) => void) => {
  const { document, MutationObserver } = page
  if (page !== page.top) return
  const look = () => tell(document.title)
  document.addEventListener("DOMContentLoaded", () => {
    look()
    new MutationObserver(look).observe(document.head, { childList: true, characterData: true, subtree: true })
  })
}
