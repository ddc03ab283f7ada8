import { ensureCodeWrapper, hasNewLayout } from "./code-block.ts"
import type { CopyLabels } from "./copy-button.tsx"
import { codeAddress, inlineCodeKind, mayNameFile } from "./inline-code.ts"
import { makeStudioImages } from "./studio-images.ts"

/** Gives the path that a text names, or nothing. A link's target is URL-encoded; both may end in ":line:column". */
export type ResolveFileReference = (candidate: string, isLinkTarget: boolean) => string | undefined

const inlineCode = ":not(pre) > code"

/** Adds our own marks and controls to a block that was just built from sanitised HTML. Once for each block. */
export const decorate = (
  block: HTMLElement,
  labels: () => CopyLabels,
  resolveFileReference?: ResolveFileReference,
  studioImageLabel?: string,
): void => {
  for (const pre of block.querySelectorAll("pre")) ensureCodeWrapper(pre, labels)
  if (hasNewLayout()) for (const code of block.querySelectorAll<HTMLElement>(inlineCode)) markInlineCode(code)
  for (const list of block.querySelectorAll("ol"))
    list.toggleAttribute("data-long-numbers", list.start + list.childElementCount > 100)
  if (studioImageLabel) makeStudioImages(block, studioImageLabel)
  if (resolveFileReference) makeFileReferences(block, resolveFileReference)
  for (const anchor of block.querySelectorAll("a"))
    if (!/^(?:https?:\/\/|mailto:)/i.test(anchor.getAttribute("href") ?? "")) anchor.replaceWith(...anchor.childNodes)
}

const markInlineCode = (code: HTMLElement) => {
  const kind = inlineCodeKind(code.textContent)
  if (kind) code.dataset.inlineCodeKind = kind

  const address = codeAddress(code.textContent)
  if (!address) return
  const around = code.closest("a")
  if (around) {
    // a link that shows an address leads there
    if (around === code.parentElement) around.setAttribute("href", address)
    return
  }
  const link = document.createElement("a")
  link.href = address
  link.className = "external-link"
  link.target = "_blank"
  link.rel = "noopener noreferrer"
  code.replaceWith(link)
  link.append(code)
}

const makeFileReferences = (block: HTMLElement, resolve: ResolveFileReference) => {
  for (const candidate of block.querySelectorAll(`a[href], ${inlineCode}`)) {
    const isLink = candidate.localName === "a"
    if (candidate.closest(isLink ? "pre, button" : "pre, button, a")) continue
    const value = isLink ? candidate.getAttribute("href")! : candidate.textContent
    const path = isLink || mayNameFile(value) ? resolve(value, isLink) : undefined
    if (!path) continue
    const button = document.createElement("button")
    button.type = "button"
    button.className = "markdown-file-reference"
    button.dataset.workspaceFile = path
    button.title = path
    candidate.replaceWith(button)
    button.append(...(isLink ? candidate.childNodes : [candidate]))
  }
}
