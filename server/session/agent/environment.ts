import { platform } from "node:os"
import type { InstanceContext } from "../../runtime/project/instance.ts"

/** What the model has to know of the place and the day it works in. */
export const environmentText = ({ directory, worktree, project }: InstanceContext, now = new Date()): string =>
  [
    "Here is some useful information about the environment you are running in:",
    "<env>",
    `  Working directory: ${directory}`,
    `  Workspace root folder: ${worktree}`,
    `  Is directory a git repo: ${project.vcs === "git" ? "yes" : "no"}`,
    `  Platform: ${platform()}`,
    "</env>",
    `Today's date: ${now.toDateString()}`,
  ].join("\n")
