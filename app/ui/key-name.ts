/** What the keys of a Latin keyboard type, by their places. */
const physical: Readonly<Record<string, string>> = {
  Comma: ",",
  Period: ".",
  Slash: "/",
  Semicolon: ";",
  Quote: "'",
  BracketLeft: "[",
  BracketRight: "]",
  Backslash: "\\",
  Backquote: "`",
  Minus: "-",
  Equal: "=",
}
const names: Readonly<Record<string, string>> = { ",": "comma", "+": "plus", " ": "space" }

/**
 * The key as shortcuts name it. On a keyboard that writes another script, "л" is the K: its place counts, or nobody
 * there could use a shortcut with a letter.
 */
export const normalizeKey = ({ key, code }: Pick<KeyboardEvent, "key" | "code">): string => {
  const isForeign = key.length === 1 && key > "\x7f"
  const latin = /^Key([A-Z])$/.exec(code)?.[1] ?? signOf(code)
  const typed = isForeign && latin ? latin : key
  return names[typed] ?? typed.toLowerCase()
}

/** The same, but a sign or a digit by its place alone: Shift and other layouts make something else of it. */
export const placedKey = (event: Pick<KeyboardEvent, "key" | "code">): string => {
  const sign = /^[a-z]$/i.test(event.key) ? undefined : signOf(event.code)
  return sign ? (names[sign] ?? sign) : normalizeKey(event)
}

const signOf = (code: string) => /^Digit(\d)$/.exec(code)?.[1] ?? physical[code]
