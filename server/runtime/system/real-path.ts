// The one spelling of a path. It imports nothing else of ours: the server's own folders are named by it.
import { realpathSync } from "node:fs"
import { win32 } from "node:path"

/** One text for each file, whatever way its absolute path was written. */
export const normalizePath = (path: string, platform = process.platform): string => {
  if (platform !== "win32") return path
  const plain = win32.normalize(path).replace(/^[a-z]:/, (drive) => drive.toUpperCase())
  try {
    const real = realpathSync.native(plain) // gives the names as the disk spells them
    // a drive keeps its letter: in the address of a network drive neither cmd nor npm can run anything
    return /^\w:/.exec(real)?.[0] === /^\w:/.exec(plain)?.[0] ? real : plain
  } catch {
    return plain
  }
}

/** Links resolved, names spelt as on the disk. Throws when nothing is there. */
export const realPath = (path: string): string =>
  process.platform === "win32" ? normalizePath(realpathSync(path)) : realpathSync.native(path)
