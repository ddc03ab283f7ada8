/** For texts whose lines end as on Windows, the last one too. */
export const crlf = (text: string) => `${text.trimEnd()}\n`.replaceAll("\n", "\r\n")
