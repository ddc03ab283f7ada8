// What crosses between the server and a script's process: data only.
import type { ScriptResult } from "./run-script.ts"

export type ToScript =
  | { readonly type: "start"; readonly code: string; readonly paths: ReadonlyArray<ReadonlyArray<string>> }
  | { readonly type: "answer"; readonly id: number; readonly result: ScriptResult }

export type FromScript =
  | { readonly type: "call"; readonly id: number; readonly path: ReadonlyArray<string>; readonly args: unknown[] }
  | { readonly type: "cancel"; readonly id: number }
  | { readonly type: "log"; readonly line: string }
  | { readonly type: "end"; readonly result: ScriptResult }
