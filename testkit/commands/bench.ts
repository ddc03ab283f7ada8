// npm run bench [NAME]: runs each NAME.bench.ts beside the code, one after the other, each in a process of its own.
import { spawnSync } from "node:child_process"
import { globSync } from "node:fs"

const [name = ""] = process.argv.slice(2)
const files = globSync("{app,contract,desktop,server}/**/*.bench.ts").filter((file) => file.includes(name))
if (!files.length) throw new Error(`There is no bench ${name}`)
for (const file of files.toSorted()) {
  console.log(`\n${file}`)
  const { status } = spawnSync(process.execPath, [...process.execArgv, file], { stdio: "inherit" })
  if (status) process.exitCode = 1
}
