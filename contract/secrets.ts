// What no log may hold, nor a conversation of what plug-ins add to a call. The server's log and the shell's both write
// through this.

const cut = "[cut]"
const secretName = /(?:password|secret|token|api[-_]?key|credential|authorization|cookie|ticket)$/i
const secretInText = [
  /((?:password|secret|token|api[-_]?key|ticket)\\*"\s*:\s*\\*")[^"\\]+/gi,
  /((?:password|secret|token|api[-_]?key|ticket)=|\b(?:Basic|Bearer) |:\/\/[^\s/:@]*:(?=[^\s/@]*@))[^\s"'&#@\\]+/gi,
  // a header, as in `curl -H "PRIVATE-TOKEN: …"`
  /((?:^|["'\n])[\w-]*(?:authorization|password|secret|token|api[-_]?key)\s*:\s*(?:(?:basic|bearer|token)\s+)?)[^\s"'\\]+/gi,
]

/** For `JSON.stringify`: takes out passwords, tokens and whatever else would let a reader in, also `known` anywhere. */
export const withoutSecrets = (name: string, value: unknown, known?: string): unknown => {
  if (typeof value === "object" && value !== null && "key" in value && "value" in value)
    // an attribute of a span
    return secretName.test(String(value.key)) ? { key: value.key, value: { stringValue: cut } } : value
  if (typeof value !== "string") return value
  if (secretName.test(name)) return cut
  const text = known ? value.replaceAll(known, cut) : value
  return secretInText.reduce((cleaned, pattern) => cleaned.replace(pattern, `$1${cut}`), text)
}
