// The names under which the agent knows what servers offer.
import { fastHash } from "../runtime/hash.ts"
import { settings } from "./settings.ts"

export const sanitize = (name: string): string => name.replace(/[^A-Za-z0-9_-]/g, "_")

export const toolName = (server: string, tool: string): string => `${sanitize(server)}_${sanitize(tool)}`

/**
 * The tools by their keys. A key that is too long, or could mean another tool, ends in a hash of the real names.
 * `servers` are all that are known, connected or not: a key must not depend on who came first.
 */
export const byToolKey = <Tool extends { readonly server: string; readonly def: { readonly name: string } }>(
  tools: ReadonlyArray<Tool>,
  { servers, reserved }: { readonly servers: ReadonlyArray<string>; readonly reserved: ReadonlyArray<string> },
): Record<string, Tool & { readonly key: string }> => {
  const hasDouble = (server: string) =>
    server !== sanitize(server) && servers.some((other) => other !== server && sanitize(other) === sanitize(server))
  const entries = [...Map.groupBy(tools, ({ server, def }) => toolName(server, def.name))].flatMap(([plain, alike]) =>
    alike.map((tool) => {
      const isTaken = alike.length > 1 || reserved.includes(plain) || hasDouble(tool.server)
      const key = isTaken || plain.length > settings.longestToolKey ? hashed(plain, tool.server, tool.def.name) : plain
      return [key, { ...tool, key }] as const
    }),
  )
  return Object.fromEntries(entries)
}

const hashed = (plain: string, server: string, tool: string) => {
  const ending = `_${fastHash(JSON.stringify([server, tool])).slice(0, 8)}`
  return plain.slice(0, settings.longestToolKey - ending.length) + ending
}

/** One server's items with its name on them, by their names or by what `keyOf` gives. */
export const keyedList = <Item extends { readonly name: string }>(
  server: string,
  items: ReadonlyArray<Item>,
  keyOf?: (item: Item) => string,
): Record<string, Item & { readonly client: string }> => {
  const escaped = server.replaceAll("%", "%25").replaceAll(":", "%3A")
  const key = (item: Item) => (keyOf ? `${escaped}:${keyOf(item)}` : `${sanitize(server)}:${sanitize(item.name)}`)
  return Object.fromEntries(items.map((item) => [key(item), { ...item, client: server }]))
}
