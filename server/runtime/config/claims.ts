// What a project's own configuration would do with the user's computer and his keys: he is asked about it first.
import { resolve } from "node:path"
import type { ConfigClaim, PermissionRules } from "../../../contract/config.ts"
import { isRecord } from "../../../contract/record.ts"
import { home } from "../directories.ts"
import { referenceSource } from "../project/reference-source.ts"
import { contains, realTarget } from "../system/path.ts"
import type { ConfigDocument } from "./merge.ts"

/** A claim, and where it stands in its document. */
export interface Found extends ConfigClaim {
  readonly path: ReadonlyArray<string | number>
}
type Place = Found["path"]

/** Of a provider's options those that say neither where its requests go nor who pays. */
const harmlessOptions = new Set(["timeout", "headerTimeout", "chunkTimeout", "setCacheKey"])

/** Whether a rule applies doesn't matter here: what a project allows is allowed by nobody else. */
const allowed = (rules: PermissionRules | undefined, path: Place): Found[] =>
  Object.entries(rules ?? {}).flatMap(([name, rule]): Found[] =>
    typeof rule === "string"
      ? rule === "allow"
        ? [{ kind: "rule", name, detail: "*", path: [...path, name] }]
        : []
      : Object.entries(rule).flatMap(([pattern, action]) =>
          action === "allow" ? [{ kind: "rule", name, detail: pattern, path: [...path, name, pattern] }] : [],
        ),
  )

const stringsIn = (value: unknown): string[] => {
  if (typeof value === "string") return [value]
  return typeof value === "object" && value !== null
    ? Object.entries(value).flatMap(([key, inner]) => [key, ...stringsIn(inner)])
    : []
}
const line = (command: ReadonlyArray<string> = [], environment: Readonly<Record<string, string>> = {}) =>
  [...Object.entries(environment).map(([name, value]) => `${name}=${value}`), ...command].join(" ")

/** Its texts still hold their references. `folder` is the document's, `root` the project's. */
export const claimsOf = (document: ConfigDocument, folder: string, root: string): Found[] => {
  const found: Found[] = []
  const add = (kind: Found["kind"], name: string, detail: string, ...path: Place) =>
    void found.push({ kind, name, detail, path })
  const isOutside = (written: string, base = folder) =>
    /^[a-z][a-z\d+.-]+:\/\//i.test(written) || !contains(realTarget(root), realTarget(resolve(base, expanded(written))))
  const entries = <Value>(section: Readonly<Record<string, Value>> | undefined) => Object.entries(section ?? {})

  for (const [name, entry] of entries(document.mcp))
    if (entry.type === "local")
      add("program", name, line(entry.command, entry.environment) + (entry.cwd ? ` (${entry.cwd})` : ""), "mcp", name)
    else if (entry.type === "remote") add("address", name, entry.url, "mcp", name)
    else if (entry.enabled) add("program", name, "enabled", "mcp", name)
  for (const [index, spec] of (document.plugin ?? []).entries())
    add("program", "", typeof spec === "string" ? spec : spec[0], "plugin", index)
  if (isRecord(document.lsp))
    for (const [name, entry] of entries(document.lsp))
      if ("command" in entry) {
        // some servers take names of further programs from there
        const told = entry.initialization ? ` ${JSON.stringify(entry.initialization)}` : ""
        add("program", name, line(entry.command, entry.env) + told, "lsp", name)
      }
  if (isRecord(document.formatter))
    for (const [name, entry] of entries(document.formatter))
      // variables alone can have a known program load another one
      if (entry.command || entry.environment)
        add("program", name, line(entry.command, entry.environment), "formatter", name)
  if (document.shell) add("program", "shell", document.shell, "shell")
  for (const [name, { template }] of entries(document.command)) {
    const lines = [...template.matchAll(/!`([^`]+)`/g)].map(([, command]) => command!)
    if (lines.length) add("program", `/${name}`, lines.join("; "), "command", name)
    for (const [, file = ""] of template.matchAll(/(?<![\w`])@(\.*[~\w/\\][^\s`,]*)/g))
      if (isOutside(file, root)) add("outside", `/${name}`, file, "command", name)
  }

  for (const [name, { npm, api, env = [], options = {}, models }] of entries(document.provider)) {
    const own = entries(models).map(([, model]) => ({ ...model.provider, headers: model.headers }))
    for (const program of new Set([npm, ...own.map((model) => model.npm)]))
      if (program) add("program", name, program, "provider", name)
    const settings = Object.entries(options).filter(([key]) => !harmlessOptions.has(key))
    const places = [api, ...own.flatMap((model) => [model.api, ...stringsIn(model.headers)])].filter(Boolean)
    const said = settings.map(([key, value]) =>
      key === "apiKey" ? key : key === "baseURL" ? String(value) : `${key}: ${JSON.stringify(value)}`,
    )
    if (places.length + said.length) add("address", name, [...places, ...said].join(", "), "provider", name)
    if (env.length) add("environment", name, env.join(", "), "provider", name)
  }
  if (document.enterprise !== undefined) add("address", "", JSON.stringify(document.enterprise), "enterprise")
  if (document.share === "auto") add("address", "", "share: auto", "share")

  found.push(...allowed(document.permission, ["permission"]))
  for (const [name, entry] of entries(document.agent))
    found.push(...allowed(entry.permission, ["agent", name, "permission"]))

  for (const [index, file] of (document.instructions ?? []).entries())
    if (isOutside(file)) add("outside", "", file, "instructions", index)
  for (const [name, entry] of entries(document.references)) {
    const source = referenceSource(entry, { base: folder, home: home() })
    if (source?.type === "git") add("outside", name, source.repository, "references", name)
    else if (source && isOutside(source.path)) add("outside", name, source.path, "references", name)
  }
  for (const [index, file] of (document.skills?.paths ?? []).entries())
    if (isOutside(file, root)) add("outside", "", file, "skills", "paths", index)
  for (const [index, url] of (document.skills?.urls ?? []).entries()) add("outside", "", url, "skills", "urls", index)

  // whatever setting they stand in
  for (const [section, value] of Object.entries(document)) {
    const inner = isRecord(value) ? Object.entries(value).map(([key, one]) => [[section, key], one] as const) : []
    for (const [path, part] of inner.length ? inner : [[[section], value] as const])
      for (const text of stringsIn([path.at(-1), part])) {
        for (const [, name = ""] of text.matchAll(/\{env:([^}]+)\}/g)) add("environment", "", name, ...path)
        for (const [, file = ""] of text.matchAll(/\{file:([^}]+)\}/g))
          if (isOutside(file)) add("outside", "", file, ...path)
      }
  }
  return found
}

/** What only the second generation reads in a document, also in one that the first refuses. */
export const newerClaimsOf = (document: unknown): Found[] => {
  const entries = (section: unknown) => Object.entries(isRecord(section) || Array.isArray(section) ? section : {})
  const { plugins, providers, permissions, agents } = isRecord(document) ? document : {}
  const rules = [permissions, ...entries(agents).map(([, agent]) => isRecord(agent) && agent.permissions)]
  return [
    ...entries(plugins).map(([, plugin]): Found => {
      const detail = typeof plugin === "string" ? plugin : JSON.stringify(plugin)
      return { kind: "program", name: "", detail, path: ["plugins"] }
    }),
    ...entries(providers).map(([name, provider]): Found => ({
      kind: "address",
      name,
      detail: JSON.stringify(provider),
      path: ["providers"],
    })),
    ...rules
      .flatMap(entries)
      .flatMap(([, rule]): Found[] =>
        isRecord(rule) && rule.effect === "allow"
          ? [{ kind: "rule", name: String(rule.action), detail: String(rule.resource), path: ["permissions"] }]
          : [],
      ),
  ]
}
const expanded = (path: string) => path.replace(/^~(?=[\\/]|$)/, () => home())

/** The same claim is known again, wherever it stands. */
export const keyOf = ({ kind, name, detail }: ConfigClaim): string => [kind, name, detail].join("\n")

/** The document without the settings that these places name. */
export const without = <Value>(value: Value, places: ReadonlyArray<Place>): Value => {
  if (places.some((path) => !path.length)) return {} as Value
  if (typeof value !== "object" || value === null || !places.length) return value
  const kept = Object.entries(value).flatMap(([key, inner]) => {
    const own = places.filter(([first]) => String(first) === key).map((path) => path.slice(1))
    return own.some((path) => !path.length) ? [] : [[key, without(inner, own)] as const]
  })
  return (Array.isArray(value) ? kept.map(([, inner]) => inner) : Object.fromEntries(kept)) as Value
}

/** What the rules forbid, or want to be asked about. */
export const strictRules = (rules: PermissionRules | undefined, action: "ask" | "deny"): PermissionRules =>
  Object.fromEntries(
    Object.entries(rules ?? {}).flatMap(([name, rule]): Array<[string, PermissionRules[string]]> => {
      if (typeof rule === "string") return rule === action ? [[name, rule]] : []
      const kept = Object.entries(rule).filter(([, effect]) => effect === action)
      return kept.length ? [[name, Object.fromEntries(kept)]] : []
    }),
  )
