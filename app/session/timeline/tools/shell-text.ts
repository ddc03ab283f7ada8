// oxlint-disable no-control-regex -- a terminal's escapes are control characters

const controlSequence = /(?:\u001b\[|\u009b)[0-?]*[ -/]*(?:[@-~]|$)/g
const systemCommand = /\u001b\][^\u0007\u001b\u009c]*(?:\u0007|\u001b\\|\u009c|$)/g

/** How the command has ended, in the tags that the model reads. */
const closingNote = /(?:\n\n)?<metadata>\n(.*)\n<\/metadata>$/

/** A command's output as text. An escape that the stream has cut in two is left out as well. */
export const plainOutput = (output: string): string =>
  output
    .replace(systemCommand, "")
    .replace(controlSequence, "")
    .replace(/\r\n?/g, "\n")
    .replace(closingNote, (_, note: string, at: number) => (at > 0 ? `\n${note}` : note))

export const transcript = (command: string, output: string): string =>
  [command && `$ ${command}`, output].filter(Boolean).join("\n\n")
