// What is typed for one program, for as long as the line may have lost it.
import { KEPT_INPUT, KEPT_KEYS_MS } from "./settings.ts"

interface Typed {
  readonly text: string
  readonly at: number
  /** A socket has taken it; whether the program got it, only the server knows. */
  readonly isSent: boolean
}

const escape = String.fromCharCode(27)
const beforeEnter = new RegExp(`^(?:${escape}\\[200~.*?${escape}\\[201~|[^\\r\\n${escape}]+|${escape})*`, "s")
/** Up to the first Enter. One within a paste runs nothing, and a paste that isn't closed would take in all that follows. */
const withoutEnter = (text: string) => beforeEnter.exec(text)![0]

export const createInput = () => {
  let typed: Typed[] = []
  /** How much was typed before that. */
  let start = 0
  let length = 0

  return {
    add(text: string, isSent: boolean) {
      typed.push({ text, isSent, at: Date.now() })
      length += text.length
      while (length > KEPT_INPUT && typed.length > 1) {
        const oldest = typed.shift()!.text.length
        start += oldest
        length -= oldest
      }
    },
    /**
     * What a new socket has to take first. `received`: how much the server has got, if it tells; else what no socket has
     * taken. What comes late makes the line whole, and runs when the user says so.
     */
    rest(received: number | undefined, isLate: boolean): string {
      let position = start
      const missing = typed.filter(({ text, isSent }) => {
        position += text.length
        return received === undefined ? !isSent : position > received
      })
      const isWhole = received === undefined || received >= start
      const text = isWhole ? missing.map(({ text }) => text).join("") : ""
      const isOld = missing.length > 0 && Date.now() - missing[0]!.at >= KEPT_KEYS_MS
      const rest = isLate || isOld ? withoutEnter(text) : text
      start = received ?? 0
      typed = rest ? [{ text: rest, isSent: true, at: Date.now() }] : []
      length = rest.length
      return rest
    },
  }
}
