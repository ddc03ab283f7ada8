// A skill names the files beside it: tools that only look need no question for them.
import { Effect } from "effect"
import { evaluate } from "../../../contract/permission.ts"
import type { PermissionRuleset } from "../../../contract/permission.ts"
import { contains, realTarget } from "../../runtime/system/path.ts"
import { folderOf } from "./skill-files.ts"
import type { Skill } from "./skill.ts"

/** Whether the real path lies in a skill's folder. A rule that denies the folder holds. */
export const isSkillFolderOpen = (skills: Skill["Service"], rules: PermissionRuleset, path: string) =>
  Effect.map(
    skills.all(),
    (all) =>
      evaluate("external_directory", `${path}/*`, rules).action !== "deny" &&
      all.some((skill) => {
        const folder = folderOf(skill)
        return folder !== undefined && contains(realTarget(folder), path)
      }),
  )
