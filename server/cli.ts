// The program "corvane" on the command line: npm run -s corvane -- COMMAND
const commands: Readonly<Record<string, () => Promise<{ default: (args: string[]) => Promise<void> }>>> = {
  login: () => import("./auth/pelk/login.ts"),
}

const [name = "", ...args] = process.argv.slice(2)
if (Object.hasOwn(commands, name)) {
  try {
    await (await commands[name]!()).default(args)
  } catch (error) {
    console.error(error instanceof Error ? error.message : error)
    process.exitCode = 1
  }
} else {
  console.error(`corvane ${Object.keys(commands).join(" | ")}`)
  process.exitCode = 2
}
