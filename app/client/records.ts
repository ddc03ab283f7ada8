// What a second-generation server sends differently from the records in contract/.
import type { ModelReference, RecordLocation } from "../../contract/history-v2.ts"

export type * from "../../contract/history-v2.ts"

/** Where a request or a record belongs. */
export interface Location {
  directory?: string
  workspace?: string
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
