/** Tells the title of a page and its changes. Goes to the page as text, into a world of our own. */
export const watchTitle = (page: any, tell: (title: string) => void) => {
  const { document, MutationObserver } = page
  if (page !== page.top) return
  const look = () => tell(document.title)
  const begin = () => {
    look()
    new MutationObserver(look).observe(document.head, { childList: true, characterData: true, subtree: true })
  }
  // a document that tries to go elsewhere while it loads, and may not, never tells that its content is there
  document.addEventListener("readystatechange", begin, { once: true })
}
