import { sep } from "node:path"
import { Effect, Result } from "effect"
import { AgentConfig, CommandConfig } from "../../../contract/config.ts"
import type { ConfigFault } from "../../../contract/config.ts"
import { FSUtil } from "../system/file-system.ts"
import { AgentV2, CommandV2 } from "./document-v2.ts"
import { ConfigInvalidError } from "./errors.ts"
import { refusePermissions } from "./lower.ts"
import { migrateAgent } from "./migrate.ts"
import { schema } from "./parse.ts"
import { slipOf } from "./slips.ts"

const frontmatter = /^\s*---[ \t]*\r?\n(?:([\s\S]*?)\r?\n)??---[ \t]*(?:\r?\n|$)/
/** A line of more dashes is one across the page. */
export const beginsWithHead = (text: string): boolean => /^\s*---(?!-)/.test(text)

/** Makes unquoted values with a colon, such as "description: Use when: tests fail", readable as YAML. */
export const sanitize = (text: string): string => {
  const block = frontmatter.exec(text)
  if (!block?.[1]) return text
  const lines = block[1].split(/\r?\n/).map((line) => {
    const [, key, value = ""] = /^([A-Za-z_][A-Za-z0-9_]*):\s*(.*?)\s*$/.exec(line) ?? []
    const stays = !key || !value.includes(":") || /^(>|\||['"])/.test(value)
    return stays ? line : `${key}: |-\n  ${value}`
  })
  const from = text.indexOf(block[1], 3)
  return text.slice(0, from) + lines.join("\n") + text.slice(from + block[1].length)
}

/** The fields at the head of a markdown file and the text below. Nothing when the head can't be read. */
export const readMarkdown = async (
  text: string,
): Promise<{ data: Record<string, unknown>; content: string } | undefined> => {
  const written = text.replace(/^\uFEFF/, "")
  const block = frontmatter.exec(written)
  // without its fields an agent would have no rules
  if (!block) return beginsWithHead(written) ? undefined : { data: {}, content: written }
  const { parse } = await import("yaml")
  const fields = (source: string): unknown => parse(frontmatter.exec(source)?.[1] ?? "")
  const read = () => {
    try {
      return fields(written)
    } catch {
      return fields(sanitize(written))
    }
  }
  try {
    const data = read() ?? {}
    if (typeof data !== "object" || Array.isArray(data)) return undefined
    return { data: data as Record<string, unknown>, content: written.slice(block[0].length) }
  } catch {
    return undefined
  }
}

/** "agents/review/strict.md" names "review/strict". */
export const configEntryNameFromPath = (path: string, kinds: ReadonlyArray<string>) => {
  const name = path.split(sep).join("/")
  const kind = kinds.find((kind) => name.startsWith(`${kind}/`))
  return (kind ? name.slice(kind.length + 1) : name).replace(/\.md$/, "")
}

interface Loaded<Entry> {
  readonly entries: ReadonlyArray<readonly [name: string, entry: Entry]>
  readonly faults: ReadonlyArray<ConfigFault>
}
type Fields = Record<string, unknown>
interface Files {
  readonly kind: "agent" | "command"
  readonly folders: ReadonlyArray<string>
  readonly pattern: string
  /** The field that the text below the head becomes. */
  readonly body: string
}

const filesOf = Effect.fnUntraced(function* (directory: string, { folders, pattern }: Omit<Files, "body">) {
  const options = { cwd: directory, include: "file", dot: true, symlink: true } as const
  const found = (yield* FSUtil).glob(`{${folders.join()}}/${pattern}.md`, options)
  return (yield* Effect.orElseSucceed(found, () => [])).toSorted((a, b) => (a < b ? -1 : 1))
})

/** The markdown files of one kind in a configuration directory. One that is wrong keeps nothing else from loading. */
const load = Effect.fnUntraced(function* <Entry>(
  directory: string,
  files: Files,
  read: (fields: Fields, file: string) => Effect.Effect<Entry, ConfigInvalidError>,
) {
  const { kind, folders, body } = files
  const fs = yield* FSUtil
  const entries: Array<readonly [string, Entry]> = []
  const faults: ConfigFault[] = []
  for (const path of yield* filesOf(directory, files)) {
    const file = `${directory}${sep}${path}`
    const text = yield* Effect.orElseSucceed(fs.readFileString(file), () => undefined)
    const markdown = text === undefined ? undefined : yield* Effect.promise(() => readMarkdown(text))
    const { name, ...fields }: Fields = { name: configEntryNameFromPath(path, folders), ...markdown?.data }
    const entry = yield* Effect.result(
      markdown
        ? read({ ...fields, [body]: markdown.content.trim() }, file)
        : Effect.fail(new ConfigInvalidError({ data: { path: file, message: "the lines at its head can't be read" } })),
    )
    if (Result.isSuccess(entry)) entries.push([String(name), entry.success])
    else {
      const fault = { kind, name: String(name), path: file, message: entry.failure.reason }
      yield* Effect.logWarning(`${kind} left out`, fault)
      faults.push(fault)
    }
  }
  return { entries, faults } satisfies Loaded<Entry>
})

const agentFiles = { kind: "agent", folders: ["agent", "agents"], pattern: "**/*" } as const
/** The older form of a primary agent. */
const modeFiles = { kind: "agent", folders: ["mode", "modes"], pattern: "*" } as const
const commandFiles = { kind: "command", folders: ["command", "commands"], pattern: "**/*", body: "template" } as const

/** The files of agents and commands, with the place of each in a document. */
export const entryFiles = Effect.fnUntraced(function* (directory: string) {
  const found = yield* Effect.forEach([agentFiles, modeFiles, commandFiles], (files) =>
    Effect.map(filesOf(directory, files), (paths) =>
      paths.map((path) => ({
        file: `${directory}${sep}${path}`,
        place: [files.kind, configEntryNameFromPath(path, files.folders)],
      })),
    ),
  )
  return found.flat()
})

const asMode = <Agent>({ entries, faults }: Loaded<Agent>) => ({
  entries: entries.map(([name, agent]) => [name, { ...agent, mode: "primary" as const }] as const),
  faults,
})
const join = <Entry>(...loaded: ReadonlyArray<Loaded<Entry>>): Loaded<Entry> => ({
  entries: loaded.flatMap(({ entries }) => entries),
  faults: loaded.flatMap(({ faults }) => faults),
})

const readAgent = (fields: Fields, file: string) => {
  if ("permissions" in fields) return Effect.fail(refusePermissions(file, [["permissions"]]))
  const message = slipOf(fields)
  if (message) return Effect.fail(new ConfigInvalidError({ data: { path: file, message } }))
  return schema(AgentConfig, fields, file)
}

export const loadAgents = Effect.fn("Config.loadAgents")(function* (directory: string) {
  const agents = yield* load(directory, { ...agentFiles, body: "prompt" }, readAgent)
  return join(agents, asMode(yield* load(directory, { ...modeFiles, body: "prompt" }, readAgent)))
})

/** Second generation: of either generation's form. */
export const loadAgentsV2 = Effect.fn("Config.loadAgentsV2")(function* (directory: string) {
  const read = ({ system, ...fields }: Fields, file: string) =>
    Object.keys(fields).every((key) => key in AgentV2.fields)
      ? schema(AgentV2, { ...fields, system }, file)
      : Effect.map(readAgent({ ...fields, prompt: system }, file), migrateAgent)
  const agents = yield* load(directory, { ...agentFiles, body: "system" }, read)
  return join(agents, asMode(yield* load(directory, { ...modeFiles, body: "system" }, read)))
})

export const loadCommands = Effect.fn("Config.loadCommands")((directory: string) =>
  load(directory, commandFiles, (fields, file) => schema(CommandConfig, fields, file)),
)

export const loadCommandsV2 = Effect.fn("Config.loadCommandsV2")((directory: string) =>
  load(directory, commandFiles, (fields, file) => schema(CommandV2, fields, file)),
)
