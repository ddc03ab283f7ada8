// Skills as they lie on disk, and as a model reads them.
import { Effect, Option, Schema } from "effect"
import { basename, dirname, join } from "node:path"
import type { ConfigFault } from "../../../contract/config.ts"
import { builtInLocation } from "../../../contract/skill.ts"
import type { SkillInfo } from "../../../contract/skill.ts"
import { readMarkdown } from "../../runtime/config/markdown.ts"
import type { FSUtil } from "../../runtime/system/file-system.ts"

const readFrontMatter = Schema.decodeUnknownOption(
  Schema.Struct({
    name: Schema.optional(Schema.String),
    description: Schema.optional(Schema.String),
    slash: Schema.optional(Schema.Boolean),
  }),
)

/** Loaded when somebody first asks for skills. */
export const builtInSkills = Effect.promise(async () => (await import("./built-in/skills.ts")).skills)

const readSkill = Effect.fnUntraced(function* (
  files: FSUtil["Service"],
  location: string,
  nameOf: (location: string) => string | undefined,
) {
  const text = yield* Effect.orElseSucceed(files.readFileString(location), () => "")
  const markdown = /^\uFEFF?---/.test(text) ? yield* Effect.promise(() => readMarkdown(text)) : undefined
  const fields = markdown && Option.getOrUndefined(readFrontMatter(markdown.data))
  const name = fields && (fields.name ?? nameOf(location))
  return markdown && name ? { ...fields, name, location, content: markdown.content } : undefined
})

/** The folder's files, ordered by path: what can be read as a skill, and what can't. `nameOf` names one that doesn't say. */
export const readSkills = Effect.fnUntraced(function* (
  files: FSUtil["Service"],
  folder: string,
  pattern: string,
  nameOf: (location: string) => string | undefined,
) {
  const found = yield* Effect.orElseSucceed(
    files.glob(pattern, { cwd: folder, include: "file", dot: true, symlink: true }),
    () => [],
  )
  const skills: SkillInfo[] = []
  const unreadable: string[] = []
  for (const location of found.map((path) => join(folder, path)).toSorted()) {
    const skill = yield* readSkill(files, location, nameOf)
    if (skill) skills.push(skill)
    else unreadable.push(location)
  }
  return { skills, unreadable }
})

export const nameOfFolder = (location: string): string => basename(dirname(location))

export const faultOf = (location: string): ConfigFault => ({
  kind: "skill",
  name: nameOfFolder(location),
  path: location,
  message: 'its head can\'t be read: "name" and "description" between two lines "---"',
})

/** What is wrong with those of the files that are meant to be skills. */
export const checkSkills = Effect.fnUntraced(function* (files: FSUtil["Service"], paths: ReadonlyArray<string>) {
  const meant = paths.filter((path) => basename(path) === "SKILL.md")
  const isFaulty = (path: string) => Effect.map(readSkill(files, path, nameOfFolder), (skill) => !skill)
  return (yield* Effect.filter(meant, isFaulty)).map(faultOf)
})

/** One for each name: the last, in the place of the first. */
export const byName = (skills: ReadonlyArray<SkillInfo>): SkillInfo[] => [
  ...new Map(skills.map((skill) => [skill.name, skill])).values(),
]

export const folderOf = ({ location }: SkillInfo): string | undefined =>
  location === builtInLocation ? undefined : dirname(location)

export const skillDescription = `Load a specialized skill when the task at hand matches one of the available skills.

This tool injects the skill's instructions and resources into the conversation. The output may hold workflow guidance and references to scripts and files in the skill's directory.

The name must match one of the available skills.`

export const skillText = (
  { name, content }: SkillInfo,
  folder?: { readonly path: string; readonly files: ReadonlyArray<string> },
): string =>
  [
    `<skill_content name="${name}">`,
    `# Skill: ${name}`,
    "",
    content.trim(),
    "",
    ...(folder
      ? [
          `Base directory for this skill: ${folder.path}`,
          "Relative paths in this skill (e.g., scripts/, reference/) are relative to this base directory.",
          "Note: file list is sampled.",
          "",
          "<skill_files>",
          ...folder.files.map((file) => `<file>${file}</file>`),
          "</skill_files>",
        ]
      : []),
    "</skill_content>",
  ].join("\n")

/** The names of ours say what they are for, and each request carries this text. But this one has a rule of its own. */
const isPlain = ({ name, location }: SkillInfo) => location === builtInLocation && name !== "customize-kestrune"

/** The skills among which a model chooses: those that say what they are for. */
export const fmt = (skills: ReadonlyArray<SkillInfo>): string => {
  const offered = skills.filter(({ description }) => description).toSorted((a, b) => (a.name < b.name ? -1 : 1))
  const plain = offered.filter(isPlain).map(({ name }) => name)
  const lines = [
    ...offered.filter((skill) => !isPlain(skill)).map(({ name, description }) => `- ${name}: ${description}`),
    ...(plain.length ? [`- What these are for, their names say: ${plain.join(", ")}`] : []),
  ]
  return lines.length
    ? ["<available_skills>", ...lines, "</available_skills>"].join("\n")
    : "No skills are currently available."
}
