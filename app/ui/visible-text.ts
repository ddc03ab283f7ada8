/** Characters that turn a text round or can't be seen. Joiners are a part of many scripts, but of no English word. */
const hidden =
  /[\u200b\u200e\u200f\u202a-\u202e\u2060\u2066-\u2069\ufeff]|(?<=[\x20-\x7e])[\u200c\u200d]|[\u200c\u200d](?=[\x20-\x7e])/g

/** What will be run or changed, as it is: no character in it can make it look like something else. */
export const visibleText = (text: string): string =>
  text.replace(hidden, (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`)

/** The same for whole files and changes: many begin with a byte-order mark, which does neither. */
export const visibleCode = (text: string): string =>
  text.replace(hidden, (character) => (character === "\ufeff" ? character : visibleText(character)))
