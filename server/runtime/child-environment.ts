// Every child process gets its environment from here: shells, terminals, git, servers, formatters, installers.

const hidden = new Set(["KESTRUNE_SERVER_PASSWORD", "KESTRUNE_AUTH_CONTENT"])

/** For variables that the server itself writes into its environment. What the user exported is not hidden. */
export const hideFromChildren = (name: string) => void hidden.add(name)

/** What the user exported, without the server's secrets, below `extra`; there `undefined` takes a variable away. */
export const childEnvironment = (extra: Readonly<Record<string, string | undefined>> = {}): Record<string, string> => {
  // Windows finds variables in any spelling, a copy of the environment only in one
  const name = process.platform === "win32" ? (key: string) => key.toUpperCase() : (key: string) => key
  const result = new Map<string, [string, string]>()
  for (const [key, value] of Object.entries(process.env))
    if (value !== undefined && !hidden.has(name(key))) result.set(name(key), [key, value])
  for (const [key, value] of Object.entries(extra))
    if (value === undefined) result.delete(name(key))
    else result.set(name(key), [key, value])
  return Object.fromEntries(result.values())
}
