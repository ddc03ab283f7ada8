import { Schema } from "effect"
import { Agent } from "../agent.ts"
import { NonNegativeInt } from "../config.ts"
import { FileDiff, FileStatus } from "../file-diff.ts"
import { done, text, type Descriptions } from "../operation.ts"

export const Paths = Schema.Struct({
  home: Schema.String,
  state: Schema.String,
  config: Schema.String,
  worktree: Schema.String,
  directory: Schema.String,
}).annotate({ identifier: "Path" })
export type Paths = typeof Paths.Type

export const VcsInfo = Schema.Struct({ branch: text, default_branch: text }).annotate({ identifier: "VcsInfo" })
export type VcsInfo = typeof VcsInfo.Type

export const ToolEntry = Schema.Struct({ id: Schema.String, description: Schema.String, parameters: Schema.Unknown })

export const instanceOperations = {
  "instance.dispose": { answer: done },
  "path.get": { answer: Paths },
  "app.agents": { answer: Schema.Array(Agent) },
  "vcs.get": { answer: VcsInfo },
  "vcs.status": { answer: Schema.Array(FileStatus) },
  /** Without `context` each patch shows the whole file. */
  "vcs.diff": {
    request: { mode: Schema.Literals(["git", "branch"]), context: Schema.optional(NonNegativeInt) },
    answer: Schema.Array(FileDiff),
  },
  "vcs.diffRaw": { answer: Schema.String },
  "vcs.apply": { request: { patch: Schema.String }, answer: Schema.Struct({ applied: Schema.Boolean }) },
  "tool.list": {
    request: { provider: Schema.String, model: Schema.String },
    answer: Schema.Array(ToolEntry),
  },
  "tool.ids": { answer: Schema.Array(Schema.String) },
  "experimental.capabilities": { answer: Schema.Struct({ backgroundSubagents: Schema.Boolean }) },
} as const satisfies Descriptions
