// Whether a text has what somebody looks for. Capitals make no difference, nor does "ё", which most people type as "е".

const plain = (text: string) => text.toLowerCase().replaceAll("ё", "е")

/** Blanks around the words don't count; without words every text matches. */
export const textMatcher = (search: string): ((text: string) => boolean) => {
  const wanted = plain(search.trim())
  return (text) => plain(text).includes(wanted)
}

/** The letters that count as this one. */
export const sameLetters = (letter: string): ReadonlyArray<string> => {
  const forms = plain(letter) === "е" ? ["е", "ё"] : [letter.toLowerCase()]
  return [...new Set([letter, ...forms, ...forms.map((form) => form.toUpperCase())])]
}
