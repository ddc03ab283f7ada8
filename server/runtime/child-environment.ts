// Every child process gets its environment from here: shells, terminals, git, servers, formatters, installers.

/** What the server is told when it starts, and nobody else. */
const hidden = new Set(["KESTRUNE_SERVER_USERNAME", "KESTRUNE_SERVER_PASSWORD", "KESTRUNE_AUTH_CONTENT"])

/** For variables that the server itself writes into its environment. What the user exported is not hidden. */
export const hideFromChildren = (name: string) => void hidden.add(name)

/** What the user exported, without the server's secrets, below `extra`; there `undefined` takes a variable away. */
export const childEnvironment = <Value = string>(
  extra: Readonly<Record<string, Value | undefined>> = {},
  platform = process.platform,
): Record<string, string | Value> => {
  // Windows finds variables in any spelling, a copy of the environment only in one
  const key = platform === "win32" ? (name: string) => name.toUpperCase() : (name: string) => name
  const secret = new Set([...hidden].map(key))
  const result = new Map<string, [string, string | Value]>()
  for (const [name, value] of Object.entries(process.env))
    if (value !== undefined && !secret.has(key(name))) result.set(key(name), [name, value])
  for (const [name, value] of Object.entries(extra))
    if (value === undefined) result.delete(key(name))
    else result.set(key(name), [name, value])
  return Object.fromEntries(result.values())
}
