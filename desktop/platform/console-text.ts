import type { Protocol } from "devtools-protocol"

type Value = Pick<Protocol.Runtime.RemoteObject, "value" | "unserializableValue" | "description">
const textOf = ({ value, unserializableValue, description }: Value) =>
  String(value ?? unserializableValue ?? description ?? "")

/** What a page has printed, with the words in their places: libraries write "%s is not a function". */
export const consoleText = ([first, ...values]: ReadonlyArray<Value>): string => {
  if (!first) return ""
  const text =
    typeof first.value !== "string"
      ? textOf(first)
      : first.value.replace(/%([sdifoOc%])/g, (written, kind: string) => {
          if (kind === "%") return "%"
          const value = values.shift()
          // a style says nothing
          return value ? (kind === "c" ? "" : textOf(value)) : written
        })
  return [text, ...values.map(textOf)].join(" ")
}
