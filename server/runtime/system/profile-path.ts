// The search path that the user's PowerShell profile makes. Some programs, such as fnm and conda, are only on that one,
// but the agent's commands run without the profile, which can take seconds.
import { readFile } from "node:fs/promises"
import { homedir } from "node:os"
import { join } from "node:path"
import { profileTimeout } from "../settings.ts"
import { loadCLibrary } from "./c-library.ts"
import { Process } from "./process.ts"
import { nextRequestLeft } from "./request-left.ts"
import { Shell } from "./shell.ts"

/** Any other profile needn't run. */
const changesPath = /\benv:path\b|\b(?:fnm|mise|conda|mamba|micromamba)\b/i

/** In base 64, because the console's encoding may lack some of its letters. The profile may print something, too. */
const script = `[Console]::Write('kestrune-path:' + [Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes($env:PATH)) + ';')`
const printed = /kestrune-path:([\w+/=]+);/

const known = new Map<string, string | undefined>()
/** Nobody waits for a profile: undefined until the path is known, and if there is no need for it. */
export const profilePath = (shell: string): string | undefined => {
  if (process.platform !== "win32" || Shell.class(shell) !== "powershell") return undefined
  if (!known.has(shell)) {
    known.set(shell, undefined)
    nextRequestLeft()
      .then(documentsFolder)
      .then((documents) => readProfilePath(shell, documents))
      .then((path) => known.set(shell, path))
      .catch(() => {}) // then the commands keep the server's own path
  }
  return known.get(shell)
}

/** The user may have moved it, for example to OneDrive. */
const documentsFolder = async () => {
  const path = Buffer.alloc(2 * 260)
  const [personal, unverified] = [0x0005, 0x4000] // it may be on another computer, which doesn't answer
  const { call } = await loadCLibrary("shell32.dll")
  call("SHGetFolderPathW", 0, personal | unverified, 0, 0, path)
  return path.toString("utf16le").replace(/\0[^]*/, "")
}

/** Runs the profile if it may change the path. Windows decides whether it may run, as in the user's own terminal. */
export const readProfilePath = async (
  shell: string,
  documents: string,
  timeout = profileTimeout,
): Promise<string | undefined> => {
  // started from PowerShell, the server has this path already, and perhaps that of an environment on top of it
  if (process.env.PSModulePath?.includes(documents)) return undefined
  const folder = join(documents, Shell.name(shell) === "powershell" ? "WindowsPowerShell" : "PowerShell")
  const files = ["profile.ps1", "Microsoft.PowerShell_profile.ps1"]
  const texts = await Promise.all(files.map((file) => readFile(join(folder, file), "latin1").catch(() => "")))
  // Windows PowerShell itself writes UTF-16
  if (!texts.some((text) => changesPath.test(text.replaceAll("\0", "")))) return undefined

  const child = Process.spawn([shell, "-NonInteractive", "-Command", script], {
    cwd: homedir(),
    stdout: "pipe",
    abort: AbortSignal.timeout(timeout),
  })
  let output = ""
  // not until the end, because what the profile has started may keep the output open
  for await (const chunk of child.stdout!) {
    output += String(chunk)
    const [, path] = printed.exec(output) ?? []
    if (path) return Buffer.from(path, "base64").toString()
  }
  return undefined
}
