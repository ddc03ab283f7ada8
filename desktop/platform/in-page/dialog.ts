import type { AskInWindow } from "../dialogs.ts"

/** Fills a dialog's page and tells its answer. Goes there as text. */
export const dialog = (page: any, asked: Parameters<AskInWindow>[0], answer: (text: string) => void) => {
  const { document } = page
  const add = (to: any, tag: string, attributes: object) =>
    to.appendChild(Object.assign(document.createElement(tag), attributes))
  const { body } = document
  document.title = asked.title ?? asked.message
  add(document.head, "style", {
    textContent: `:root { color-scheme: light dark; font: 14px/1.5 system-ui, sans-serif }
      body { margin: 20px; white-space: pre-wrap; overflow-wrap: anywhere }
      h1 { font-size: 15px; margin: 0 0 8px }
      input { width: 100%; box-sizing: border-box; margin-top: 12px; font: inherit }
      footer { display: flex; gap: 8px; justify-content: end; flex-wrap: wrap; margin-top: 20px }
      button { font: inherit; padding: 4px 14px }`,
  })
  add(body, "h1", { textContent: asked.message })
  if (asked.detail) add(body, "div", { textContent: asked.detail })
  const field = asked.path === undefined ? undefined : add(body, "input", { value: asked.path })
  const choose = (button: number) => answer(JSON.stringify({ button, path: field?.value ?? "" }))
  const footer = add(body, "footer", {})
  const buttons = asked.buttons.map((textContent, index) =>
    add(footer, "button", { textContent, onclick: () => choose(index) }),
  )
  ;(field ?? buttons[asked.default])?.focus()
  page.addEventListener("keydown", (event: any) => {
    if (event.key === "Escape") choose(asked.cancel)
    if (event.key === "Enter" && event.target === field) choose(asked.default)
  })
}
