import { expect, test } from "vitest"
import { consoleText } from "./console-text.ts"

test.each<[unknown[], string]>([
  [["Warning: %s%s", "no key", " in List"], "Warning: no key in List"],
  [["%cred%c 100%% of %d", "color: red", "", 3, "more"], "red 100% of 3 more"],
  [["50% done", "%s"], "50% done %s"],
  [["%s"], "%s"],
  [[7, "%s"], "7 %s"],
  [[], ""],
])("%j is printed as %j", (values, text) => expect(consoleText(values.map((value) => ({ value })))).toBe(text))
