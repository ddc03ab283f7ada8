// The page's terminal emulator without a page.
import type { Terminal } from "@xterm/xterm"
import { createWidget } from "../../../app/session/terminal/widget.ts"

export const openWidget = (size: { cols: number; rows: number }) => {
  const widget = createWidget(size)
  return { ...widget, write: (text: string) => new Promise<void>((done) => widget.terminal.write(text, done)) }
}

const attributes = [
  ...(["getFgColor", "getBgColor", "isFgRGB", "isBgRGB", "isBold", "isDim", "isItalic"] as const),
  ...(["isUnderline", "isBlink", "isInverse", "isInvisible", "isStrikethrough"] as const),
]

/** All that can be seen of the active screen. A cell that was never written counts as a space. */
export const cellsOf = ({ buffer: { active }, cols }: Terminal) => ({
  screen: active.type,
  cursor: [active.cursorX, active.cursorY],
  lines: Array.from({ length: active.length }, (_, row) => {
    const line = active.getLine(row)!
    const cells = Array.from({ length: cols }, (_, column) => line.getCell(column)!)
    return {
      wrapped: line.isWrapped,
      text: cells.map((cell) => (cell.getWidth() ? cell.getChars() || " " : "")).join(""),
      looks: cells.map((cell) => attributes.map((name) => Number(cell[name]())).join()),
    }
  }),
})
