// All that somebody needs to try Corvane without an account: a home with a small project, and a model on this computer.
import { existsSync, mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { Persist } from "../app/storage/keys.ts"
import { build } from "../contract/build.ts"
import { configuration, startModelServer, type Answer } from "./model-server.ts"
import { git, writeFiles } from "./repository.ts"

const textOf = (content: unknown): string =>
  Array.isArray(content) ? content.map(({ text = "" }) => text).join("") : String(content)

/** `run COMMAND` runs it in the shell; `count to N` gives a long answer; everything else gets a short one. */
const answer = (body: any): Answer | undefined => {
  const messages: { role: string; content: unknown }[] = body.messages ?? []
  if (JSON.stringify(messages).includes("Generate a title")) return { steps: [{ text: "Проба" }] }
  const last = messages.at(-1)
  if (last?.role === "tool") return { every: 30, steps: [{ text: `Команда ответила:\n${textOf(last.content)}` }] }
  const prompt = textOf(messages.findLast(({ role }) => role === "user")?.content)
  const [, command] = /^run (.+)$/m.exec(prompt) ?? []
  if (command) return { steps: [{ call: "bash", input: { command, description: "Runs what was asked for" } }] }
  const [, count] = /^count to (\d+)$/m.exec(prompt) ?? []
  if (count) return { every: 2, steps: [{ text: Array.from({ length: Number(count) }, (_, at) => `${at + 1} `) }] }
  const text = "Я пробная модель и живу на этом компьютере. Напиши «run ls», и я попрошу разрешения выполнить команду."
  return { every: 40, steps: [{ text }] }
}

/** Prepares the home, once, and starts the model. Settle `close` when the application has ended. */
export const prepareTrial = async (home: string) => {
  const model = await startModelServer([], { answer })
  const project = join(home, "my-project")
  const userData = join(home, "config", build.name.replaceAll(" ", "-"))
  const configFolder = join(home, "config", "corvane")
  mkdirSync(configFolder, { recursive: true })
  writeFileSync(join(configFolder, "kestrune.json"), JSON.stringify(configuration(model.url), null, 2))
  if (!existsSync(project)) {
    mkdirSync(project, { recursive: true })
    writeFiles(project, {
      "kestrune.json": JSON.stringify({ permission: { bash: "ask" } }, null, 2),
      "README.md": "# My project\n",
      "src/main.ts": 'console.log("hello")\n',
    })
    git(project, "init", "--quiet", "--initial-branch=main")
    git(project, "add", "--all")
    git(project, "commit", "--quiet", "--message=First")
    // the window begins at home, with the project open and without the tour
    mkdirSync(userData, { recursive: true })
    const store = (name: string, entries: object) => writeFileSync(join(userData, name), JSON.stringify(entries))
    const server = { projects: { local: [{ worktree: project, expanded: true }] } }
    store("corvane.json", { onboardingDone: true, existedBefore: false })
    store(Persist.global("server").storage!, { server: JSON.stringify(server) })
    store("default.dat", { "settings.v3": JSON.stringify({ general: { tourCompleted: true } }) })
  }
  return { home, project, model, close: model.close }
}
