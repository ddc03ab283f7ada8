// A skill names the files beside it: the tools that only look need no question for them.
import { Effect } from "effect"
import { evaluate } from "../../../contract/permission.ts"
import type { PermissionRuleset } from "../../../contract/permission.ts"
import { toolDoes } from "../../../contract/tools.ts"
import { contains, realTarget } from "../../runtime/system/path.ts"
import type { ToolContext } from "../tool.ts"
import { folderOf } from "./skill-files.ts"
import type { Skill } from "./skill.ts"

/** The `ask` for a call of that tool. A rule that denies a folder holds. */
export const askOutsideSkills = (
  skills: Skill["Service"],
  tool: string,
  rules: PermissionRuleset,
  ask: ToolContext["ask"],
): ToolContext["ask"] =>
  Effect.fnUntraced(function* (request) {
    const { permission } = request
    if (permission !== "external_directory" || !toolDoes(tool, "look")) return yield* ask(request)
    const folders = (yield* skills.all()).flatMap((skill) => folderOf(skill) ?? []).map((folder) => realTarget(folder))
    const isOpen = (pattern: string) =>
      evaluate(permission, pattern, rules).action !== "deny" && folders.some((folder) => contains(folder, pattern))
    if (!request.patterns.every(isOpen)) yield* ask(request)
  })
