// What a second-generation server sends differently from the records in contract/.
import type { Tokens } from "../../contract/message.ts"

/** Where a request or a record belongs. */
export interface Location {
  directory?: string
  workspace?: string
}
export interface RecordLocation {
  directory: string
  workspaceID?: string
}
export interface Located<Data> {
  location: RecordLocation & { project?: { id: string; directory: string } }
  data: Data
}
export interface Page<Item> {
  data: Item[]
  /** Without `next` this is the last page. */
  cursor: { next?: string; previous?: string }
}

export interface ModelReference {
  id: string
  providerID: string
  variant?: string
}

export interface SessionV2 {
  id: string
  projectID: string
  location: RecordLocation
  subpath?: string
  parentID?: string
  title?: string
  agent?: string
  model?: ModelReference
  cost: number
  tokens: Tokens
  time: { created: number; updated: number; archived?: number }
  revert?: { messageID: string; partID?: string; snapshot?: string }
}

export interface Mention {
  text: string
  start: number
  end: number
}
export interface UserInputV2 {
  text: string
  files?: {
    mime: string
    name?: string
    source: { type: string; uri?: string }
    /** In Base64, when the source is no address. */
    data?: string
    mention?: Mention
  }[]
  agents?: { name: string; mention?: Mention }[]
}

export type ToolContentV2 = { type: "text"; text: string } | { type: "file"; mime: string; name?: string; uri: string }
export type ToolStateV2 =
  | { status: "streaming"; input: string }
  | { status: "running"; input: Record<string, unknown>; metadata?: Record<string, unknown> }
  | {
      status: "completed"
      input: Record<string, unknown>
      metadata?: Record<string, unknown>
      content: ToolContentV2[]
    }
  | {
      status: "error"
      input: Record<string, unknown>
      metadata?: Record<string, unknown>
      content?: ToolContentV2[]
      error: { message: string }
    }
export interface ToolItemV2 {
  type: "tool"
  /** The call's. */
  id: string
  name: string
  state: ToolStateV2
  time: { created: number; ran?: number; completed?: number }
  executed?: boolean
  providerState?: unknown
  providerResultState?: unknown
}
/** In the order in which the model produced them. */
export type ContentV2 =
  | { type: "text"; text: string }
  | { type: "reasoning"; text: string; state?: unknown; time?: { created: number; completed?: number } }
  | ToolItemV2

interface Common {
  id: string
  metadata?: Record<string, unknown>
  time: { created: number; completed?: number }
}
export interface AssistantV2 extends Common {
  type: "assistant"
  agent: string
  model: ModelReference
  content: ContentV2[]
  snapshot?: { start?: string; end?: string; files?: unknown }
  finish?: string
  error?: { type: string; message: string }
  cost?: number
  tokens?: Tokens
  retry?: { attempt: number; at: number; error: unknown }
}
export interface ShellV2 extends Common {
  type: "shell"
  shellID: string
  command: string
  /** "running" until the command ends. */
  status: string
  exit?: number
  output?: { output: string; truncated: boolean }
}
export interface CompactionV2 extends Common {
  type: "compaction"
  status: "running" | "completed" | "failed"
  /** "auto" when the server compacted by itself. */
  reason: string
  summary?: string
  recent?: string
  error?: unknown
}
/** One entry of a session's history. Servers may send further types, which no view shows. */
export type SessionMessageV2 =
  | (Common & { type: "user" } & UserInputV2)
  /** `description` is what the user sees in place of the text. */
  | (Common & { type: "synthetic"; text: string; description?: string })
  | (Common & { type: "agent-switched"; agent: string })
  | (Common & { type: "model-switched"; model: ModelReference; previous?: ModelReference })
  | (Common & { type: "skill"; skill: string; name: string; text: string })
  | ShellV2
  | AssistantV2
  | CompactionV2

export interface PermissionRequestV2 {
  id: string
  sessionID: string
  action: string
  resources: string[]
  save?: string[]
  metadata?: Record<string, unknown>
  source?: { type: string; messageID: string; callID: string }
}

export interface AgentV2 {
  id: string
  description?: string
  mode: string
  hidden?: boolean
  color?: string
  permissions: { action: string; resource: string; effect: "allow" | "deny" | "ask" }[]
  model?: ModelReference
  system?: string
  request: { settings: Record<string, unknown> }
  steps?: number
}

export interface ProviderV2 {
  id: string
  name: string
  settings?: Record<string, unknown>
}
export interface ModelV2 {
  id: string
  providerID: string
  modelID: string
  package?: string
  name: string
  family?: string
  capabilities: { input: string[]; output: string[]; tools: boolean }
  cost: { tier?: unknown; input: number; output: number; cache: { read: number; write: number } }[]
  limit: { context: number; input?: number; output: number }
  status: string
  settings?: Record<string, unknown>
  headers?: Record<string, string>
  time: { released: number }
  variants: { id: string; settings?: Record<string, unknown> }[]
}

export interface EventV2 {
  id: string
  type: string
  data: Record<string, any>
  location?: RecordLocation
  created: number
  metadata?: Record<string, unknown>
}

export interface Terminal {
  id: string
  title: string
  command: string
  args: string[]
  cwd: string
  status: "running" | "exited"
  pid: number
  exitCode?: number
}

export interface FileEntry {
  name: string
  path: string
  absolute: string
  type: "file" | "directory"
  ignored: boolean
}

/** A prompt, command or compaction that the server has taken. */
export interface AdmittedInput {
  admittedSeq: number
  id: string
  sessionID: string
  timeCreated: number
  type: string
  data?: { text: string }
  delivery?: string
}

/** One way to sign in to a provider. */
export type IntegrationMethod =
  | { type: "key"; label?: string }
  | { type: "oauth"; id: string; label: string; prompts?: unknown[] }
export interface SignInAttempt {
  attemptID: string
  url: string
  instructions: string
  /** "auto" ends by itself, "code" wants the code that the user was shown. */
  mode: string
  time: { created: number; expires: number }
}
