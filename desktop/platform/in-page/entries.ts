/** Knows whether the user has entered anything. Goes to the page as text, into a world of our own. */
export const watchEntries = (page: any) => {
  const onInput = (event: any) => {
    if (event.isTrusted) page.corvaneEntered = true
  }
  page.addEventListener("input", onInput, true)
}
