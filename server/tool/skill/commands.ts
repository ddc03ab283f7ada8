import type { Prompt } from "@modelcontextprotocol/sdk/types.js"
import { Context, Effect, Layer } from "effect"
import type { CommandInfo } from "../../../contract/command.ts"
import type { SkillInfo } from "../../../contract/skill.ts"
import {
  fillPath,
  hints,
  initDescription,
  initialize_first,
  review_first,
  reviewDescription,
} from "../../llm/prompts/commands.ts"
import { MCP, mcpNode } from "../../mcp/mcp.ts"
import type { Listed } from "../../mcp/lists.ts"
import { Config, configNode } from "../../runtime/config/config.ts"
import { makeGlobalNode } from "../../runtime/node.ts"
import { namingRoot, requireInstance } from "../../runtime/project/instance.ts"
import { ToolError } from "../tool.ts"
import { folderOf } from "./skill-files.ts"
import { Skill, skillNode } from "./skill.ts"

export interface CommandEntry extends Omit<CommandInfo, "template"> {
  /** An MCP server is asked for its prompt each time. */
  readonly template: string | Effect.Effect<string, unknown>
}

/** The commands of the instance: ours, the configuration's, the prompts of MCP servers, and every skill. */
export class Command extends Context.Service<
  Command,
  {
    readonly get: (name: string) => Effect.Effect<CommandEntry | undefined>
    readonly list: () => Effect.Effect<ReadonlyArray<CommandEntry>>
  }
>()("@kestrune/Command") {}

const layer = Layer.effect(
  Command,
  Effect.gen(function* () {
    const config = yield* Config
    const skills = yield* Skill
    const mcp = yield* MCP

    // Not kept: its sources are, and some of them arrive late.
    const state = Effect.fn("Command.state")(function* () {
      const root = namingRoot(yield* requireInstance)
      const configured = Object.entries((yield* Effect.orDie(config.get())).command ?? {})
      const entries: CommandEntry[] = [
        builtIn({ name: "init", description: initDescription, template: initialize_first }, root),
        builtIn({ name: "review", description: reviewDescription, template: review_first, subtask: true }, root),
        ...configured.map(([name, entry]): CommandEntry => ({
          ...entry,
          name,
          source: "command",
          hints: hints(entry.template),
        })),
        ...Object.entries(yield* mcp.prompts()).map(([name, prompt]) => fromPrompt(mcp, name, prompt)),
      ]
      const catalogue = new Map(entries.map((entry) => [entry.name, entry]))
      for (const skill of yield* skills.all())
        if (!catalogue.has(skill.name)) catalogue.set(skill.name, fromSkill(skill))
      return catalogue
    })

    return Command.of({
      get: Effect.fn("Command.get")((name) => Effect.map(state(), (catalogue) => catalogue.get(name))),
      list: Effect.fn("Command.list")(() => Effect.map(state(), (catalogue) => [...catalogue.values()])),
    })
  }),
)

export const commandNode = makeGlobalNode({
  service: Command,
  implementation: layer,
  dependencies: [configNode, skillNode, mcpNode],
})

const builtIn = (command: Omit<CommandInfo, "hints">, root: string): CommandEntry => ({
  ...command,
  source: "command",
  template: fillPath(command.template, root),
  hints: hints(command.template),
})

/** The server gets "$1", "$2" and so on for its arguments: what it makes of them is a template like any other. */
const fromPrompt = (mcp: MCP["Service"], name: string, prompt: Listed<Prompt>[string]): CommandEntry => {
  const places = (prompt.arguments ?? []).map((argument, index) => [argument.name, `$${index + 1}`] as const)
  const template = Effect.flatMap(mcp.getPrompt(prompt.client, prompt.name, Object.fromEntries(places)), (result) =>
    result
      ? Effect.succeed(result.messages.map(({ content }) => (content.type === "text" ? content.text : "")).join("\n"))
      : Effect.fail(
          new ToolError({ message: `MCP server "${prompt.client}" did not give its prompt "${prompt.name}"` }),
        ),
  )
  return { name, description: prompt.description, source: "mcp", template, hints: places.map(([, place]) => place) }
}

const fromSkill = (skill: SkillInfo): CommandEntry => {
  const { name, description, content } = skill
  const folder = folderOf(skill)
  const place = [
    "",
    `Base directory for this skill: ${folder}`,
    "Relative paths in this skill (e.g., scripts/, references/) are relative to this base directory.",
  ]
  return { name, description, source: "skill", template: [content, ...(folder ? place : [])].join("\n"), hints: [] }
}
