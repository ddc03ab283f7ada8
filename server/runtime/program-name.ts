import { basename } from "node:path"

/** How the user has called us, for what he may type next: the program of a package, or that of the sources. */
export const programName = /^node(\.exe)?$/i.test(basename(process.execPath))
  ? "npm run -s corvane --"
  : process.execPath
