// oxlint-disable no-control-regex -- a terminal's escapes are control characters

const controlSequence = /(?:\u001b\[|\u009b)[0-?]*[ -/]*(?:[@-~]|$)/g
/** One that lacks its end takes no further line along. */
const systemCommand = /\u001b\][^\n\u0007\u001b\u009c]*(?:\u0007|\u001b\\|\u009c|(?=\n)|$)/g
/** Colours, titles and movements of the caret go; so does one that the text breaks off. */
export const withoutEscapes = (text: string): string => text.replace(systemCommand, "").replace(controlSequence, "")

/** One that may go on in what comes next. No title is longer. */
const begun = /(?:\u001b|(?:\u001b\[|\u009b)[0-?]*[ -/]*|\u001b\][^\n\u0007\u001b\u009c]{0,1000}\u001b?)$/
export const begunEscape = (text: string): string => begun.exec(text)?.[0] ?? ""
