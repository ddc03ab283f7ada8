// Keys that are pressed while nothing in particular has the focus.
import { makeEventListener } from "@solid-primitives/event-listener"
import type { SessionComposerController } from "../../composer/docks/state.ts"
import { setCursorPosition } from "../../composer/editor/caret.ts"
import { isComposing } from "../../composer/editor/controller.ts"
import { createPromptInputV2Store } from "../../composer/editor/store.ts"
import { IS_MAC } from "../../settings/keybind.ts"
import { promptLength } from "../../state/prompt-state.ts"
import { usePrompt } from "../../state/prompt.ts"
import { withoutLast } from "../../state/type-ahead.ts"
import { marks } from "../../ui/icons/marks.ts"
import { scrollKey } from "../../ui/layout/scroll-keys.ts"
import { useDialog } from "../../ui/overlays/dialog-stack.tsx"
import { usePageHidden } from "../../ui/page-cover.tsx"
import type { SessionPageState } from "../page-state.ts"

const focusedElement = (root: DocumentOrShadowRoot = document): Element | null =>
  root.activeElement?.shadowRoot?.activeElement ? focusedElement(root.activeElement.shadowRoot) : root.activeElement

const isEditable = (element: EventTarget | null | undefined) =>
  element instanceof HTMLElement &&
  (/^(INPUT|TEXTAREA|SELECT|BUTTON)$/.test(element.tagName) || element.isContentEditable)
const keepsKeys = (element: EventTarget | null) =>
  element instanceof Element && element.closest(`${marks.preventAutofocus}, ${marks.overlay}`) !== null

/**
 * A scroll key goes to `onScrollKey`, and a letter into the prompt. While a request stands in the field's place, only what
 * was begun there goes on.
 */
export const useKeyRouting = (
  page: SessionPageState,
  composer: SessionComposerController,
  onScrollKey: (event: KeyboardEvent) => void,
): void => {
  const dialog = useDialog()
  const prompt = usePrompt()
  const draft = createPromptInputV2Store(() => prompt.capture().store)
  const hidden = usePageHidden()
  /** The note on code that had the focus last. When the page takes it away, what is typed on isn't for the prompt. */
  let written: Element | undefined
  makeEventListener(document, "focusin", ({ target }) => {
    written = target instanceof HTMLTextAreaElement && target.closest(marks.code) ? target : undefined
  })
  makeEventListener(document, "pointerdown", () => void (written = undefined))
  makeEventListener(document, "keydown", (event) => {
    if (event.defaultPrevented || dialog.active || hidden() || isComposing(event)) return
    if (written && !written.isConnected) return
    const path = event.composedPath()
    const focused = focusedElement()
    const editor = page.refs.input
    const isShortcut = event.ctrlKey || event.metaKey || (event.altKey && !IS_MAC)
    const isLetter = /^.$/u.test(event.key) && !isShortcut
    const isTyped = isLetter || (event.key === "Enter" && event.shiftKey) || event.key === "Backspace"
    if (isTyped && composer.isWriting()) {
      event.preventDefault()
      return event.key === "Backspace"
        ? draft.erase((text) => withoutLast(text, event))
        : draft.addText(isLetter ? event.key : "\n")
    }
    if (focused === editor && event.key === "Escape") return editor.blur()
    if (path.some(keepsKeys) || keepsKeys(focused) || isEditable(path[0]) || isEditable(focused)) return
    if (scrollKey(event)) return onScrollKey(event)
    if (!isLetter || !editor?.isConnected || composer.blocked() || page.isChild()) return
    // not consumed: the character goes on into the editor
    const cursor = prompt.cursor() ?? promptLength(prompt.current())
    editor.focus()
    setCursorPosition(editor, cursor)
  })
}
