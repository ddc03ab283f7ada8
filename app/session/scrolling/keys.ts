// Keys that are pressed while nothing in particular has the focus.
import { makeEventListener } from "@solid-primitives/event-listener"
import type { SessionComposerController } from "../../composer/docks/state.ts"
import { setCursorPosition } from "../../composer/editor/caret.ts"
import { isComposing } from "../../composer/editor/controller.ts"
import { promptLength } from "../../state/prompt-state.ts"
import { usePrompt } from "../../state/prompt.ts"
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

/** A scroll key goes to `onScrollKey`, and a letter into the prompt. */
export const useKeyRouting = (
  page: SessionPageState,
  composer: SessionComposerController,
  onScrollKey: (event: KeyboardEvent) => void,
): void => {
  const dialog = useDialog()
  const prompt = usePrompt()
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
    if (focused === page.refs.input && event.key === "Escape") return page.refs.input.blur()
    if (path.some(keepsKeys) || keepsKeys(focused) || isEditable(path[0]) || isEditable(focused)) return
    if (scrollKey(event)) return onScrollKey(event)
    const editor = page.refs.input
    const isCharacter = /^.$/u.test(event.key) && !event.ctrlKey && !event.metaKey
    if (!isCharacter || !editor?.isConnected || composer.blocked() || page.isChild()) return
    // not consumed: the character goes on into the editor
    const cursor = prompt.cursor() ?? promptLength(prompt.current())
    editor.focus()
    setCursorPosition(editor, cursor)
  })
}
