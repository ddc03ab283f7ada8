import { systemProgram, which } from "../system/which.ts"

let installed: string | undefined
/** Windows would rather start a "git.exe" that lies in the project, whoever has put it there. */
export const program = () =>
  process.platform === "win32" ? ((installed ??= which("git")) ?? systemProgram("git")) : "git"
