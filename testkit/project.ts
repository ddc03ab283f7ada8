// A temporary project with what breaks careless file tools.
import { mkdirSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { makeRepository, writeFiles } from "./repository.ts"

export const makeProject = () => {
  const repository = makeRepository()
  const { directory } = repository
  const outside = join(directory, "..", "outside")
  mkdirSync(outside)
  writeFiles(outside, { "secret.txt": "secret\n" })
  writeFiles(directory, {
    "windows.txt": "first\r\nsecond\r\nthird\r\n",
    "marked.txt": "\uFEFFfirst\nsecond\n",
    ".gitignore": ".env\nignored/\n",
    "ignored/output.txt": "ignored\n",
  })
  symlinkSync(join(outside, "secret.txt"), join(directory, "link.txt"))
  symlinkSync(outside, join(directory, "linked"))
  symlinkSync("src/main.ts", join(directory, "inside.ts"))
  return {
    ...repository,
    /** A folder beside the project, with "secret.txt". `link.txt` and `linked` lead there. */
    outside,
  }
}
