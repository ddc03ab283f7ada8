// Destructuring, in declarations, parameters and catch clauses.
import type { ObjectPattern, Pattern } from "acorn"
import { notData, refusal } from "../errors.ts"
import type { Evaluation } from "../evaluation.ts"
import { allowedKey, isObject, isOpaque, isPlainObject, plainObject } from "../values.ts"
import type { Evaluator } from "./evaluator.ts"
import { readKey } from "./members.ts"
import type { Scope } from "./scopes.ts"

export function* declarePattern(
  run: Evaluator,
  pattern: Pattern,
  value: unknown,
  mutable: boolean,
  scope: Scope,
): Evaluation<void> {
  switch (pattern.type) {
    case "Identifier":
      return scope.declare(pattern.name, value, mutable)
    case "AssignmentPattern": {
      const given = value === undefined ? yield* run.evaluateExpression(pattern.right, scope) : value
      return yield* declarePattern(run, pattern.left, given, mutable, scope)
    }
    case "ObjectPattern":
      return yield* declareMembers(run, pattern, value, mutable, scope)
    case "ArrayPattern":
      if (!Array.isArray(value)) throw refusal("Array destructuring requires an array value.")
      return yield* declareItems(run, pattern.elements, value, mutable, scope)
    default:
      throw refusal(`Unsupported binding pattern '${pattern.type}'.`)
  }
}

/** The elements of an array pattern, or a function's parameters. */
export function* declareItems(
  run: Evaluator,
  patterns: ReadonlyArray<Pattern | null>,
  items: unknown[],
  mutable: boolean,
  scope: Scope,
): Evaluation<void> {
  for (const [index, pattern] of patterns.entries()) {
    if (pattern?.type === "RestElement")
      yield* declarePattern(run, pattern.argument, items.slice(index), mutable, scope)
    else if (pattern) yield* declarePattern(run, pattern, items[index], mutable, scope)
  }
}

export const boundNames = (pattern: Pattern | null): string[] => {
  switch (pattern?.type) {
    case "Identifier":
      return [pattern.name]
    case "AssignmentPattern":
      return boundNames(pattern.left)
    case "RestElement":
      return boundNames(pattern.argument)
    case "ArrayPattern":
      return pattern.elements.flatMap(boundNames)
    case "ObjectPattern":
      return pattern.properties.flatMap((member) => boundNames(member.type === "Property" ? member.value : member))
    default:
      return []
  }
}

function* declareMembers(
  run: Evaluator,
  pattern: ObjectPattern,
  value: unknown,
  mutable: boolean,
  scope: Scope,
): Evaluation<void> {
  if (!isObject(value) || Array.isArray(value) || isOpaque(value))
    throw notData("Object destructuring requires a data object value.")
  const named = new Set<string>()
  for (const member of pattern.properties) {
    if (member.type === "RestElement") {
      const others = isPlainObject(value) ? Object.entries(value).filter(([key]) => !named.has(key)) : []
      yield* declarePattern(run, member.argument, plainObject(Object.fromEntries(others)), mutable, scope)
      continue
    }
    const { key, computed } = member
    if (computed || (key.type !== "Identifier" && key.type !== "Literal"))
      throw refusal("Only named object destructuring properties are supported.")
    const name = allowedKey(key.type === "Identifier" ? key.name : String(key.value))
    named.add(name)
    yield* declarePattern(run, member.value, readKey(value, name), mutable, scope)
  }
}
