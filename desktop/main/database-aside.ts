import { existsSync, renameSync } from "node:fs"

/** Makes room for a new database beside a damaged one, from which somebody may still save something. Says where it is. */
export const putDatabaseAside = (path: string): string => {
  const aside = `${path}.damaged-${Date.now()}`
  for (const part of ["", "-wal", "-shm"]) if (existsSync(path + part)) renameSync(path + part, aside + part)
  return aside
}
