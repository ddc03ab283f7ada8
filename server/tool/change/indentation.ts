// A model may quote lines without the blanks that all of them share: what it puts in their place needs those as well.
import { ToolError } from "../tool.ts"

const indentationOf = (line: string) => /^[ \t]*/.exec(line)![0]
const words = (line: string) => line.trim().replace(/\s+/g, " ")

/**
 * The new lines as deep as the place where they go. `found` are the lines that stand there, `quoted` the same ones in the
 * model's words. Throws where nobody can tell how deep they should be.
 */
export const indentLike = (
  found: ReadonlyArray<string>,
  quoted: ReadonlyArray<string>,
  put: ReadonlyArray<string>,
): ReadonlyArray<string> => {
  const present = found.map(words)
  let next = 0
  const pairs = quoted.flatMap((line) => {
    const at = line.trim() ? present.indexOf(words(line), next) : -1
    if (at < 0) return []
    next = at + 1
    return { there: indentationOf(found[at]!), said: indentationOf(line) }
  })
  const first = put.find((line) => line.trim())
  if (!pairs[0] || first === undefined) return put
  const { there, said } = pairs[0]
  const isOwn = indentationOf(first) === there // the new text is as it should be, whatever the old one was
  if (there === said || isOwn) return put
  const change = (change: (line: string) => string) => put.map((line) => (line.trim() ? change(line) : line))

  const missing = there.slice(0, there.length - said.length)
  if (missing && pairs.every(({ there, said }) => there === missing + said)) return change((line) => missing + line)
  const extra = said.slice(0, said.length - there.length)
  const isDeeper = extra && pairs.every(({ there, said }) => said === extra + there)
  if (isDeeper && put.every((line) => !line.trim() || line.startsWith(extra)))
    return change((line) => line.slice(extra.length))
  throw new ToolError({
    message:
      "The indentation of the quoted lines is not the file's. Read them again and quote them exactly, with their blanks and tabs.",
  })
}
