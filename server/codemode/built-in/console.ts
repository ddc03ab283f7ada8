// What a script prints, as lines for the model.
import { boundedData } from "../copy.ts"
import { notAvailable } from "../errors.ts"
import { settings } from "../settings.ts"
import {
  coerceToString,
  containsOpaqueReference,
  isObject,
  isPlainObject,
  isSandboxValue,
  SandboxMap,
  SandboxPromise,
  SandboxSet,
} from "../values.ts"

const reference = "[CodeMode reference]"

export const consoleLine = (name: string, args: unknown[]) => {
  if (name === "table") return formatConsoleTable(args[0], args[1])
  if (!["log", "info", "warn", "error", "debug"].includes(name)) throw notAvailable(`console.${name}`)
  return args.map(bare).join(" ")
}

const bare = (value: unknown) => (typeof value === "string" ? value : formatConsoleValue(value, new Set(), 0))

const formatConsoleValue = (value: unknown, path: Set<object>, depth: number): string => {
  if (value === undefined) return "null"
  if (typeof value === "string") return JSON.stringify(value)
  if (!isObject(value)) return coerceToString(value)
  if (value instanceof SandboxPromise) return "[Promise (await it to get its value)]"
  if (isSandboxValue(value) && !(value instanceof SandboxMap || value instanceof SandboxSet)) return value.toString()
  if (depth > settings.MAX_CONSOLE_DEPTH) return "..."
  if (path.has(value)) return "[Circular]"
  path.add(value)
  const text = formatContainer(value, (member) => formatConsoleValue(member, path, depth + 1))
  path.delete(value)
  return text
}

const formatContainer = (value: object, format: (member: unknown) => string) => {
  if (value instanceof SandboxMap) return `Map(${value.map.size}) ${format([...value.map])}`
  if (value instanceof SandboxSet) return `Set(${value.set.size}) ${format([...value.set])}`
  if (Array.isArray(value)) return `[${Array.from(value, format).join(",")}]`
  if (!isPlainObject(value)) return reference
  const members = Object.entries(value).map(([key, member]) => `${JSON.stringify(key)}:${format(member)}`)
  return `{${members.join(",")}}`
}

const formatConsoleTable = (given: unknown, columns: unknown) => {
  if (given === undefined) return "undefined"
  if (containsOpaqueReference(given)) return reference
  const data = boundedData(given, "console.table argument")
  if (!Array.isArray(data) && !isPlainObject(data)) return bare(data)
  const rows = Object.entries(data).map(([index, row]) => ({
    index,
    cells: new Map(Array.isArray(row) || isPlainObject(row) ? Object.entries(row) : [["Value", row]]),
  }))
  const names =
    Array.isArray(columns) && columns.length
      ? columns.map(coerceToString)
      : [...new Set(rows.flatMap(({ cells }) => [...cells.keys()]))]
  const lines = rows.map(({ index, cells }) => [
    index,
    ...names.map((name) => (cells.has(name) ? bare(cells.get(name)) : "")),
  ])
  return [["(index)", ...names], ...lines].map((fields) => fields.join("\t")).join("\n")
}
