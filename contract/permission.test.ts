import { expect, test } from "vitest"
import { asCallersRules, asMeantRules, evaluate, whollyDisabled, withPlainKey } from "./permission.ts"
import type { PermissionAction, PermissionRuleset } from "./permission.ts"
import { matchesWildcard } from "./wildcard.ts"

test.for([
  ["git status --short", "git status *", true],
  ["git status", "git status *", true],
  ["git statusx", "git status *", false],
  ["src/a/b.ts", "src/*.ts", true],
  ["src\\a.ts", "src/*", true],
  ["line\nbreak", "line*", true],
  ["😀.txt", "?.txt", true],
  ["Мой/a.txt".normalize("NFD"), "Мой/*", true],
  ["ab", "a", false],
  ["", "*", true],
  ["a.b", "a?b", true],
  ["axb", "a.b", false],
  ["a".repeat(5000), `${"*a".repeat(50)}b`, false],
] as const)("%j against %j: %j", ([text, pattern, expected]) => {
  expect(matchesWildcard(text, pattern)).toBe(expected)
})

test("the last matching rule decides, and without one the user is asked", () => {
  const rules: PermissionRuleset = [
    { permission: "read", pattern: "*", action: "allow" },
    { permission: "read", pattern: "*.env", action: "ask" },
    { permission: "read", pattern: "*.env.example", action: "allow" },
  ]
  const decide = (pattern: string) => evaluate("read", pattern, rules).action
  expect(["a.env", "a.env.example", "a.txt"].map(decide)).toEqual(["ask", "allow", "allow"])
  expect(evaluate("edit", "a.txt", rules).action).toBe("ask")
  expect(evaluate("doom_loop", "bash", [{ permission: "*", pattern: "*", action: "allow" }]).action).toBe("ask")
  expect(evaluate("read", "a.txt", [...rules, { permission: "*", pattern: "*", action: "deny" }]).action).toBe("deny")
})

test.for([
  ["edit", "Документы/a.txt", "документы/*", "win32", "deny"],
  ["edit", "SRC/Защита/a", "src/защита/*", "darwin", "deny"],
  ["edit", "Документы/a.txt", "документы/*", "linux", "ask"],
  ["bash", "DEL a.txt", "del *", "win32", "deny"],
  ["bash", "DEL a.txt", "del *", "darwin", "ask"],
  ["skill", "Write", "write", "win32", "ask"],
] as const)("capitals: %s %j under %j on %s", ([permission, name, pattern, platform, expected]) => {
  const rules: PermissionRuleset = [{ permission, pattern, action: "deny" }]
  expect(evaluate(permission, name, rules, platform).action).toBe(expected)
})

test("a task may do what its own rules and those of all its callers allow", () => {
  const rule = (permission: string, pattern: string, action: PermissionAction) => ({ permission, pattern, action })
  const caller = [rule("bash", "*", "ask"), rule("bash", "git *", "allow"), rule("edit", "*", "deny")]
  const callersCaller = asCallersRules([rule("bash", "git push *", "deny")])
  const rules = [
    rule("*", "*", "allow"),
    rule("bash", "rm *", "deny"),
    ...asCallersRules([...caller, ...callersCaller]),
  ]
  const decide = (pattern: string) => evaluate("bash", pattern, rules).action
  expect(["ls", "rm x", "git status", "git push -f"].map(decide)).toEqual(["ask", "deny", "allow", "deny"])
  expect(["edit", "bash", "read"].map((permission) => whollyDisabled(permission, rules))).toEqual([true, false, false])
})

const forTool = (permission: string, action: PermissionAction) => ({ permission, pattern: "*", action })
test.for<[string, PermissionRuleset, PermissionAction]>([
  ["forbids it", [forTool("db_write", "deny")], "deny"],
  ["forbids it by a pattern", [forTool("*_write", "deny")], "deny"],
  ["forbids it in other words", asMeantRules([forTool("db_write", "deny")]), "deny"],
  ["forbids it to a task's caller", asCallersRules([forTool("db_write", "deny")]), "deny"],
  ["doesn't allow it", [forTool("*", "ask"), forTool("db_write", "allow")], "ask"],
  ["doesn't allow it in other words", asMeantRules([forTool("db_*", "ask"), forTool("db_write", "allow")]), "ask"],
  ["ends an earlier rule for that name", [forTool("db_write", "deny"), forTool("db_write", "allow")], "allow"],
  ["gives way to a later one for the key", [forTool("db_write", "deny"), forTool("db_write_1*", "allow")], "allow"],
  ["leaves one for the key alone", [forTool("*", "ask"), forTool("db_write_1a2b3c4d", "allow")], "allow"],
])("a rule for the plain name of a tool whose key has a hash %s", ([, rules, expected]) => {
  const known = withPlainKey([forTool("*", "allow"), ...rules], "db_write_1a2b3c4d", "db_write")
  expect(evaluate("db_write_1a2b3c4d", "*", known).action).toBe(expected)
  expect(whollyDisabled("db_write_1a2b3c4d", known)).toBe(expected === "deny")
})
