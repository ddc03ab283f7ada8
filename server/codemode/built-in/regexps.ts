import { refusal } from "../errors.ts"
import { coerceToString, isBlockedMember, plainObject, SandboxRegExp, typeofValue } from "../values.ts"
import { table } from "./method.ts"
import type { Method } from "./method.ts"

export const regExpProperties = new Set([
  ...["source", "flags", "lastIndex"],
  ...["global", "ignoreCase", "multiline", "dotAll", "unicode", "unicodeSets", "sticky", "hasIndices"],
])

export const constructRegExp = ([pattern, givenFlags]: unknown[]) => {
  if (givenFlags !== undefined && typeof givenFlags !== "string") {
    const type = givenFlags === null ? "null" : typeofValue(givenFlags).replace("function", "object")
    throw refusal(`RegExp flags must be a string of flag characters (e.g. "g", "gi"), not ${type}.`)
  }
  const model = pattern instanceof SandboxRegExp ? pattern.regex : undefined
  const source = model?.source ?? (pattern === undefined ? "" : coerceToString(pattern))
  const flags = givenFlags ?? model?.flags ?? ""
  try {
    return new SandboxRegExp(new RegExp(source, flags))
  } catch (error) {
    // the engine's message quotes the pattern before its reason
    const reason = (error as Error).message.split(": ").at(-1)!
    const fault = /flag/i.test(reason)
      ? `invalid flags ${JSON.stringify(flags)} (${reason}). Valid flags are d, g, i, m, s, u, v, and y.`
      : `${JSON.stringify(source)}, which is not a valid regular expression pattern (${reason}). Put a backslash before special characters such as ( [ * + ? to match them literally.`
    throw refusal(`new RegExp(...) received ${fault}`).as("SyntaxError")
  }
}

export const regExpMethods = table<Method<SandboxRegExp>>({
  test: ({ regex }, [text]) => regex.test(coerceToString(text)),
  exec: ({ regex }, [text]) => matchValue(regex.exec(coerceToString(text))),
  toString: (pattern: SandboxRegExp) => pattern.toString(),
})

export const namedGroups = (groups: object) =>
  plainObject(Object.fromEntries(Object.entries(groups).filter(([name]) => !isBlockedMember(name))))

/** The matched text and its groups, with `index`, `input` and `groups` as members. */
export const matchValue = (match: RegExpMatchArray | null) =>
  match &&
  Object.assign([...match], {
    index: match.index,
    input: match.input,
    groups: match.groups && namedGroups(match.groups),
  })
