import { Schema } from "effect"
import { Agent } from "../agent.ts"
import { NonNegativeInt } from "../config.ts"
import { VcsApplyError } from "../errors.ts"
import { Event } from "../events.ts"
import { FileDiff, FileStatus } from "../file-diff.ts"
import { done, located, LocationInfo, text, type Descriptions } from "../operation.ts"

export const Paths = Schema.Struct({
  home: Schema.String,
  state: Schema.String,
  config: Schema.String,
  worktree: Schema.String,
  directory: Schema.String,
  /** The directory isn't there: it was moved, renamed or deleted. */
  missing: Schema.optionalKey(Schema.Literal(true)),
}).annotate({ identifier: "Path" })
export type Paths = typeof Paths.Type

export const VcsInfo = Schema.Struct({ branch: text, default_branch: text }).annotate({ identifier: "VcsInfo" })
export type VcsInfo = typeof VcsInfo.Type

const ToolEntry = Schema.Struct({ id: Schema.String, description: Schema.String, parameters: Schema.Unknown })

export const instanceOperations = {
  "event.subscribe": { answer: Event, media: "events", summary: "Get this directory's events" },
  "instance.dispose": { answer: done, summary: "Dispose this directory's instance" },
  "path.get": { answer: Paths, summary: "Get paths" },
  "app.agents": { answer: Schema.Array(Agent), summary: "List agents" },
  "vcs.get": { answer: VcsInfo, summary: "Get branches" },
  "vcs.status": { answer: Schema.Array(FileStatus), summary: "List changed files" },
  /** Without `context` each patch shows the whole file. */
  "vcs.diff": {
    request: { mode: Schema.Literals(["git", "branch"]), context: Schema.optional(NonNegativeInt) },
    answer: Schema.Array(FileDiff),
    summary: "Get changes by file",
  },
  "vcs.diffRaw": { answer: Schema.String, media: "text", summary: "Get uncommitted changes as one patch" },
  "vcs.apply": {
    request: { patch: Schema.String },
    answer: Schema.Struct({ applied: Schema.Boolean }),
    errors: [VcsApplyError],
    summary: "Apply patch",
  },
  "tool.list": {
    request: { provider: Schema.String, model: Schema.String },
    answer: Schema.Array(ToolEntry),
    summary: "List tools for a model",
  },
  "tool.ids": { answer: Schema.Array(Schema.String), summary: "List tool identifiers" },
  "experimental.capabilities": {
    answer: Schema.Struct({ backgroundSubagents: Schema.Boolean }),
    summary: "Get server capabilities",
  },

  "v2.location.get": { answer: LocationInfo, summary: "Resolve location" },
  "v2.vcs.status": { answer: located(Schema.Array(FileStatus)), summary: "List changed files" },
  "v2.vcs.diff": {
    request: { mode: Schema.Literals(["working", "branch"]), context: Schema.optional(NonNegativeInt) },
    answer: located(Schema.Array(FileDiff)),
    summary: "Get changes by file",
  },
} as const satisfies Descriptions
