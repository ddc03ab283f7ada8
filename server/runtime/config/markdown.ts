import { Effect, Option } from "effect"
import { sep } from "node:path"
import { AgentConfig, CommandConfig } from "../../../contract/config.ts"
import { FSUtil } from "../system/file-system.ts"
import { refusePermissions } from "./lower.ts"
import { AgentV2, CommandV2 } from "./document-v2.ts"
import { migrateAgent } from "./migrate.ts"
import { schema } from "./parse.ts"

const frontmatter = /^---\r?\n(?:([\s\S]*?)\r?\n)??---(?:\r?\n|$)/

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
  if (!block) return { data: {}, content: written }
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

const entriesOf = Effect.fnUntraced(function* (
  directory: string,
  kinds: [string, string],
  pattern: string,
  body: string,
) {
  const fs = yield* FSUtil
  const options = { cwd: directory, include: "file", dot: true, symlink: true } as const
  const found = yield* Effect.orElseSucceed(fs.glob(`{${kinds.join()}}/${pattern}.md`, options), () => [])
  const files = yield* Effect.forEach(
    found.toSorted((a, b) => (a < b ? -1 : 1)),
    (path) =>
      Effect.gen(function* () {
        const file = `${directory}${sep}${path}`
        const text = yield* Effect.orElseSucceed(fs.readFileString(file), () => undefined)
        const markdown = text === undefined ? undefined : yield* Effect.promise(() => readMarkdown(text))
        if (!markdown) {
          yield* Effect.logWarning("configuration file skipped", { file })
          return []
        }
        const name = configEntryNameFromPath(path, kinds)
        return [{ file, entry: { name, ...markdown.data, [body]: markdown.content.trim() } as Record<string, unknown> }]
      }),
  )
  return files.flat()
})

const readAgent = (fields: Record<string, unknown>, file: string) =>
  "permissions" in fields ? Effect.fail(refusePermissions(file, [["permissions"]])) : schema(AgentConfig, fields, file)

export const loadAgents = Effect.fn("Config.loadAgents")(function* (directory: string) {
  const files = yield* entriesOf(directory, ["agent", "agents"], "**/*", "prompt")
  const agents = yield* Effect.forEach(files, ({ file, entry: { name, ...fields } }) =>
    Effect.map(readAgent(fields, file), (agent) => [String(name), agent] as const),
  )
  return Object.fromEntries(agents)
})

/** The older form of a primary agent. One that can't be used is left out. */
export const loadModes = Effect.fn("Config.loadModes")(function* (directory: string) {
  const files = yield* entriesOf(directory, ["mode", "modes"], "*", "prompt")
  const modes = yield* Effect.forEach(files, ({ file, entry: { name, ...fields } }) =>
    Effect.option(readAgent(fields, file)).pipe(
      Effect.map(Option.map((mode) => [String(name), { ...mode, mode: "primary" as const }] as const)),
    ),
  )
  return Object.fromEntries(modes.flatMap(Option.toArray))
})

/** Second generation: agents and modes, of either generation's form. One that can't be used is left out. */
export const loadAgentsV2 = Effect.fn("Config.loadAgentsV2")(function* (directory: string) {
  const read = (own: Partial<AgentV2>) =>
    Effect.fnUntraced(function* ({
      file,
      entry: { name, system, ...fields },
    }: {
      file: string
      entry: Record<string, unknown>
    }) {
      const agent = Object.keys(fields).every((key) => key in AgentV2.fields)
        ? yield* schema(AgentV2, { ...fields, system }, file)
        : migrateAgent(yield* readAgent({ ...fields, prompt: system }, file))
      return [String(name), { ...agent, ...own }] as const
    }, Effect.option)
  const agents = yield* Effect.forEach(yield* entriesOf(directory, ["agent", "agents"], "**/*", "system"), read({}))
  const modes = yield* Effect.forEach(
    yield* entriesOf(directory, ["mode", "modes"], "*", "system"),
    read({ mode: "primary" }),
  )
  return [...agents, ...modes].flatMap(Option.toArray)
})

export const loadCommands = Effect.fn("Config.loadCommands")(function* (directory: string) {
  const files = yield* entriesOf(directory, ["command", "commands"], "**/*", "template")
  const commands = yield* Effect.forEach(files, ({ file, entry: { name, ...fields } }) =>
    Effect.map(schema(CommandConfig, fields, file), (command) => [String(name), command] as const),
  )
  return Object.fromEntries(commands)
})

/** Second generation. One that can't be used is left out. */
export const loadCommandsV2 = Effect.fn("Config.loadCommandsV2")(function* (directory: string) {
  const files = yield* entriesOf(directory, ["command", "commands"], "**/*", "template")
  const commands = yield* Effect.forEach(files, ({ file, entry: { name, ...fields } }) =>
    Effect.option(Effect.map(schema(CommandV2, fields, file), (command) => [String(name), command] as const)),
  )
  return commands.flatMap(Option.toArray)
})
