import type { Expression, Statement } from "acorn"
import type { Evaluation } from "../evaluation.ts"
import type { ToolCalls } from "./promises.ts"
import type { Scope } from "./scopes.ts"

export type Completion =
  | { readonly kind: "none" | "break" | "continue" }
  | { readonly kind: "return"; readonly value: unknown }

export const none: Completion = { kind: "none" }

/** What the kinds of statements and expressions need of the interpreter that dispatches to them. */
export interface Evaluator {
  readonly calls: ToolCalls
  /** The value of the expression statement that was completed last. */
  lastValue: unknown
  /** Functions of the script that are running. */
  depth: number
  evaluateExpression(node: Expression, scope: Scope): Evaluation
  evaluateStatement(node: Statement, scope: Scope): Evaluation<Completion>
  /** Asked in every round and call: something to yield when the script has computed long enough. */
  pause(): Promise<void> | undefined
  log(line: string): void
}

/** An optional chain has stopped at null or absent. It never reaches a script. */
export const OptionalShortCircuit = Symbol("OptionalShortCircuit")
