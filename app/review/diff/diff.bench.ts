import { longPatch } from "../../../testkit/fixtures/long-diff.ts"
import { resolveFileDiff } from "./resolve.ts"

const patches = {
  "5,000 lines that all changed": longPatch(5_000, () => true),
  "20,000 lines with 40 changes": longPatch(20_000, (number) => number % 500 === 0),
}
for (const [name, patch] of Object.entries(patches)) {
  const start = performance.now()
  const { hunks } = resolveFileDiff({ file: "long.ts", patch })
  console.log(`${name}: ${Math.round(performance.now() - start)} ms, ${hunks.length} hunks`)
}
