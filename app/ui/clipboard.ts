import { createSignal, onCleanup } from "solid-js"

/** How long a copy button says that it has copied, in ms. */
const copiedTime = 2000

/** Puts a text on the clipboard and says whether it got there. Never rejects. */
export const writeClipboard = async (text: string): Promise<boolean> => {
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    // refused, or there is no clipboard: the page's address isn't a secure context
    return copyByCommand(text)
  }
}

/** Hands the text to the command's own event: no hidden field takes the focus or the selection. */
const copyByCommand = (text: string): boolean => {
  const fill = (event: ClipboardEvent) => {
    event.clipboardData?.setData("text/plain", text)
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  window.addEventListener("copy", fill, { capture: true })
  try {
    return document.execCommand("copy")
  } catch {
    return false
  } finally {
    window.removeEventListener("copy", fill, { capture: true })
  }
}

/** What a copy button does. `copied` holds for a moment after a success; an empty text copies nothing. */
export const createCopy = (time = copiedTime) => {
  const [copied, setCopied] = createSignal(false)
  let timer: ReturnType<typeof setTimeout> | undefined
  onCleanup(() => clearTimeout(timer))
  const copy = async (text: string) => {
    if (!text || !(await writeClipboard(text))) return
    setCopied(true)
    clearTimeout(timer)
    timer = setTimeout(setCopied, time, false)
  }
  return { copied, copy }
}
