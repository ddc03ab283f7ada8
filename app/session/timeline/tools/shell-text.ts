// oxlint-disable no-control-regex -- a terminal's escapes are control characters

const controlSequence = /(?:\u001b\[|\u009b)[0-?]*[ -/]*(?:[@-~]|$)/g
const systemCommand = /\u001b\][^\u0007\u001b\u009c]*(?:\u0007|\u001b\\|\u009c|$)/g

/** A command's output as text. An escape that the stream has cut in two is left out as well. */
export const plainOutput = (output: string): string =>
  output.replace(systemCommand, "").replace(controlSequence, "").replace(/\r\n?/g, "\n")

export const transcript = (command: string, output: string): string =>
  [command && `$ ${command}`, output].filter(Boolean).join("\n\n")
