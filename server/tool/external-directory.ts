// Tools ask before they reach out of the project.
import { Effect } from "effect"
import { realpathSync } from "node:fs"
import { dirname, join, parse, relative } from "node:path"
import { requireInstance } from "../runtime/instance.ts"
import type { InstanceContext } from "../runtime/instance.ts"
import { contains } from "../runtime/path.ts"
import type { ToolContext } from "./tool.ts"

/** Where the path really leads. What doesn't exist yet counts from its nearest ancestor that does. */
export const realTarget = (path: string): string => {
  for (let ancestor = path; ; ancestor = dirname(ancestor))
    try {
      return join(realpathSync.native(ancestor), relative(ancestor, path))
    } catch {
      if (ancestor === dirname(ancestor)) return path
    }
}

/** Whether the real path lies in the instance's directory or its checkout. */
export const isInProject = ({ directory, worktree }: InstanceContext, path: string): boolean =>
  contains(directory, path) || (worktree !== parse(worktree).root && contains(worktree, path))

/** Asks for "external_directory" when the absolute path lies outside the project. */
export const assertExternalDirectoryEffect = Effect.fnUntraced(function* (
  { ask }: Pick<ToolContext, "ask">,
  target: string,
  options: { readonly bypass?: boolean; readonly kind?: "file" | "directory" } = {},
) {
  const path = realTarget(target)
  if (options.bypass || isInProject(yield* requireInstance, path)) return
  const directory = options.kind === "directory" ? path : dirname(path)
  const pattern = join(directory, "*").replaceAll("\\", "/")
  yield* ask({
    permission: "external_directory",
    patterns: [pattern],
    always: [pattern],
    metadata: { filepath: target, parentDir: directory },
  })
})
