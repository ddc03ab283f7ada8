/** Puts a text on the clipboard and says whether it got there. Never rejects. */
export const writeClipboard = async (text: string): Promise<boolean> => {
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    // refused, or there is no clipboard: the page's address isn't a secure context
    return false
  }
}
