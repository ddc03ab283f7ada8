// A strategy must run in the folder of the project that its session is listed under.
import { defaultProjectFolder } from "../../../contract/default-project.ts"
import { getFilename } from "../../../contract/file-name.ts"
import { pathKey } from "../../../contract/path-key.ts"

/** Paths of Windows don't tell letter cases apart. */
export const workspaceKey = (directory: string): string => {
  const key = pathKey(directory)
  return /^(?:[a-z]:|\/\/)/i.test(key) ? key.toLowerCase() : key
}

export const isDefaultStrategyWorkspace = (directory: string): boolean =>
  getFilename(pathKey(directory)).toLowerCase() === defaultProjectFolder.toLowerCase()

/** The assigned folder, when the session works neither there nor in one of its sandboxes. */
export const strategyProjectMismatch = (
  directory: string,
  assignment: string | null | undefined,
  projects: ReadonlyArray<{ readonly worktree: string; readonly sandboxes?: ReadonlyArray<string> | undefined }>,
): string | undefined => {
  if (!assignment) return undefined
  const project = projects.find(({ worktree }) => workspaceKey(worktree) === workspaceKey(assignment))
  const places = [assignment, ...(project?.sandboxes ?? [])]
  return places.some((place) => workspaceKey(place) === workspaceKey(directory)) ? undefined : assignment
}
