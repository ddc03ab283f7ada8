// Tools ask before they reach out of the project.
import { Effect } from "effect"
import { existsSync, statSync } from "node:fs"
import { dirname, join, parse, relative } from "node:path"
import { namingRoot, requireInstance } from "../runtime/project/instance.ts"
import type { Place } from "../runtime/project/instance.ts"
import { contains, realTarget } from "../runtime/system/path.ts"
import { home } from "../runtime/directories.ts"
import type { NamedPath } from "./shell/command-line.ts"
import type { ToolContext } from "./tool.ts"

/** A folder that holds the user's home is no project: what lies in it is theirs, keys and start files included. */
const isInProject = (project: Place, path: string): boolean =>
  [project.directory, namingRoot(project)].some((root) => contains(root, path) && !contains(root, home()))

/** A file's name for people. */
export const nameOf = (project: Place, path: string): string =>
  relative(namingRoot(project), path).replaceAll("\\", "/") || "."
/** By which names rules know a real path: one outside the project also by the whole path. */
export const namesInRules = (project: Place, path: string): string[] =>
  isInProject(project, path) ? [nameOf(project, path)] : [nameOf(project, path), path]

type Asking = Pick<ToolContext, "ask">
const askFor = ({ ask }: Asking, directories: ReadonlyArray<string>, metadata: Readonly<Record<string, unknown>>) => {
  const patterns = [...new Set(directories.map((directory) => join(directory, "*").replaceAll("\\", "/")))]
  return patterns.length ? ask({ permission: "external_directory", patterns, always: patterns, metadata }) : Effect.void
}

/**
 * Asks for "external_directory" when the absolute path lies outside the project. `kind` is what the tool expects there.
 * Gives the real path that was asked about: what the tool should use, whatever becomes of links meanwhile.
 */
export const assertExternalDirectoryEffect = Effect.fnUntraced(function* (
  asking: Asking,
  target: string,
  options: { readonly bypass?: boolean; readonly kind?: "file" | "directory" } = {},
) {
  const path = realTarget(target)
  if (options.bypass || isInProject(yield* requireInstance, path)) return path
  const directory = options.kind === "directory" ? path : dirname(path)
  yield* askFor(asking, [directory], { filepath: target, parentDir: directory })
  return path
})

/** They belong to nobody. On Windows their shells know them too, and the path has got a drive. */
const devices = /^(?:[A-Z]:)?([\\/])dev\1(?:null|zero|full|u?random|tty|std(?:in|out|err)|fd\1\d+)$/

/** Whether something is there, or could be made there at once. */
const isPlace = (path: string) => existsSync(path) || (dirname(path) !== parse(path).root && existsSync(dirname(path)))

/** Whether a command really means a file. */
export const isThere = ({ path, sure }: NamedPath): boolean =>
  !devices.test(path) && (sure === "certain" || existsSync(path))

/** Asks once for all absolute paths that lie outside. Those that may be something else only count when they could be real. */
export const askForDirectories = Effect.fnUntraced(function* (
  asking: Asking,
  project: Place,
  paths: ReadonlyArray<NamedPath>,
  metadata: Readonly<Record<string, unknown>>,
) {
  const outside = paths
    .filter(({ path }) => !devices.test(path))
    .filter(({ path, sure }) => sure === "certain" || (sure === "likely" ? isPlace : existsSync)(path))
    .map(({ path }) => realTarget(path))
    .filter((path) => !isInProject(project, path))
  const directories = outside.map((path) =>
    statSync(path, { throwIfNoEntry: false })?.isDirectory() ? path : dirname(path),
  )
  yield* askFor(asking, directories, metadata)
})
