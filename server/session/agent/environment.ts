import { platform } from "node:os"
import { namingRoot } from "../../runtime/project/instance.ts"
import type { InstanceContext } from "../../runtime/project/instance.ts"

export const environmentHeading = "Here is some useful information about the environment you are running in:"

export const environmentBlock = (directory: string, root: string, isRepository: boolean): string =>
  [
    "<env>",
    `  Working directory: ${directory}`,
    `  Workspace root folder: ${root}`,
    `  Is directory a git repo: ${isRepository ? "yes" : "no"}`,
    `  Platform: ${platform()}`,
    "</env>",
  ].join("\n")

/** What the model has to know of the place and the day it works in. */
export const environmentText = (instance: InstanceContext, now = new Date()): string =>
  [
    environmentHeading,
    environmentBlock(instance.directory, namingRoot(instance), instance.project.vcs === "git"),
    `Today's date: ${now.toDateString()}`,
  ].join("\n")
