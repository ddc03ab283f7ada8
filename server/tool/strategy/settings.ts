import { versionFolders } from "../../runtime/project/watch-lists.ts"

/** What one check of a strategy may cost, however large the project. */
export const budget = {
  /** Files that a scan visits. */
  files: { quick: 300, balanced: 1200, deep: 4000 },
  fileBytes: 256 * 1024,
  scanBytes: 32 * 1024 * 1024,
  findings: 100,
  neverWalked: [...versionFolders, "node_modules", "dist", "build", "coverage", ".next", ".venv", "vendor"],

  /** Milliseconds. */
  gitTimeout: 10_000,
  gitBytes: 64 * 1024 * 1024,
  /** Characters of one file's changes: those of a lock file say nothing. */
  fileDiff: 256 * 1024,
  untrackedFiles: 100,
  untrackedBytes: 64 * 1024,
  /** Characters that are shown of one new file. */
  preview: 16 * 1024,
  /** Characters that are shown of all new files together. */
  previews: 128 * 1024,
}
