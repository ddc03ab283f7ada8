// A failure as the script's `catch` receives it, and as the model reads it when nothing has caught it.
import type { Node } from "acorn"
import { copyOut } from "./copy.ts"
import { InterpreterRuntimeError, ProgramThrow, ToolError, ToolRuntimeError } from "./errors.ts"
import type { ErrorRecord } from "./errors.ts"
import { containsOpaqueReference, createErrorValue, isPlainObject } from "./values.ts"

export const tooDeep = "Execution exceeded the maximum nesting depth."

export const normalizeError = (failure: unknown): ErrorRecord => {
  if (failure instanceof InterpreterRuntimeError) {
    const { kind, message, node, suggestions } = failure
    const location = sourceLocation(node)
    return {
      kind,
      message: message + formatLocation(location),
      ...(location && { location }),
      ...(suggestions && { suggestions }),
    }
  }
  if (failure instanceof ToolRuntimeError) {
    const { kind, message, suggestions } = failure
    return { kind, message, ...(suggestions.length > 0 && { suggestions }) }
  }
  if (failure instanceof ToolError) return { kind: "ToolFailure", message: publicErrorMessage(failure) }
  if (failure instanceof ProgramThrow)
    return { kind: "ExecutionFailure", message: `Uncaught: ${thrownText(failure.value)}` }
  const unparsed = failure instanceof Error && failure.name === "SyntaxError"
  return { kind: unparsed ? "ParseError" : "ExecutionFailure", message: publicErrorMessage(failure) }
}

export const caughtErrorValue = (failure: unknown) => {
  if (failure instanceof ProgramThrow) return failure.value
  return createErrorValue(failure instanceof Error ? failure.name : "Error", publicErrorMessage(failure))
}

const sourceLocation = (node: Node | undefined) =>
  node?.loc ? { line: node.loc.start.line, column: node.loc.start.column + 1 } : undefined

const formatLocation = (location: ErrorRecord["location"]) =>
  location ? ` (line ${location.line}, column ${location.column})` : ""

/** The message alone: no stack, no cause. */
const publicErrorMessage = (failure: unknown) => {
  if (failure instanceof RangeError && /call stack|recursion/i.test(failure.message)) return tooDeep
  return failure instanceof Error ? failure.message : String(failure)
}

const thrownText = (value: unknown) => {
  if (containsOpaqueReference(value)) return "a non-data value"
  if (typeof value === "string") return value
  if (isPlainObject(value) && typeof value.message === "string") return value.message
  try {
    return JSON.stringify(copyOut(value)) ?? "undefined"
  } catch {
    return "a value that is nested too deeply"
  }
}
