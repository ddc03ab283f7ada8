// A project of 50,000 small files, as large as those that people really have. By hand: npm run -s big-tree DIRECTORY
import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"

const [packages, folders, files] = [50, 20, 50]

/** "needle" stands in the last file only, "import" in all. */
export const makeBigTree = (directory: string) => {
  for (let number = 0; number < packages; number++)
    for (let folder = 0; folder < folders; folder++) {
      const path = join(directory, `package-${number}`, `folder-${folder}`)
      mkdirSync(path, { recursive: true })
      for (let file = 0; file < files; file++) {
        const isLast = number === packages - 1 && folder === folders - 1 && file === files - 1
        const lines = Array.from({ length: 20 }, (_, line) => `export const value${line} = ${number * folder + line}`)
        const text = ['import { thing } from "./thing.ts"', ...lines, isLast ? "// needle" : ""].join("\n")
        writeFileSync(join(path, `component-${file}.ts`), text)
      }
    }
  return { directory, files: packages * folders * files, last: `package-${packages - 1}/folder-${folders - 1}` }
}

if (import.meta.main) console.log(makeBigTree(process.argv[2]!))
