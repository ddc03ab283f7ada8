// Files that trip up whoever reads or writes text: encodings, links, modes, pipes.
import { execFileSync } from "node:child_process"
import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"

/** Makes them in `folder`: a project, and beside it what lies outside. Gives the project's path. */
export const awkwardFiles = (folder: string): string => {
  const project = join(folder, "project")
  mkdirSync(join(project, "inside"), { recursive: true })
  const write = (name: string, content: string | Uint8Array, mode = 0o644) => {
    writeFileSync(join(project, name), content)
    chmodSync(join(project, name), mode) // whatever the umask says
  }
  write("plain.txt", "one\r\ntwo\n")
  write("mark.txt", "\uFEFFone")
  write("windows-1251.txt", new Uint8Array([0xcf, 0xf0, 0xe8, 0xe2, 0xe5, 0xf2]))
  write("utf-16.txt", Buffer.from("\uFEFFone", "utf16le"))
  write("nul.txt", "a\0b")
  write("script.sh", "#!/bin/sh\n", 0o775)
  write("private.txt", "mine", 0o600)
  write("name with spaces ю.txt", "x")
  writeFileSync(join(folder, "outside.txt"), "secret")
  symlinkSync(join(folder, "outside.txt"), join(project, "link-out.txt"))
  symlinkSync(folder, join(project, "folder-out"))
  symlinkSync("plain.txt", join(project, "link-in.txt"))
  execFileSync("mkfifo", [join(project, "pipe")])
  return project
}
