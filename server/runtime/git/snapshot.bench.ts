import { home } from "../../../testkit/setup/home.ts"
import { appendFileSync, globSync, realpathSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import { makeBigTree } from "../../../testkit/fixtures/big-tree.ts"
import { git } from "../../../testkit/fixtures/repository.ts"

const { AppRuntime } = await import("../../app.ts")
const { InstanceStore } = await import("../project/instance-store.ts")
const { Snapshot } = await import("./snapshot.ts")
const { Vcs } = await import("./vcs.ts")

const directory = realpathSync(makeBigTree(join(home, "big")).directory)
git(directory, "init", "--quiet")
git(directory, "add", "--all")
git(directory, "-c", "gc.auto=0", "commit", "--quiet", "--message=All")

const timed = <A, E>(name: string, task: Effect.Effect<A, E>) =>
  Effect.suspend(() => {
    const start = performance.now()
    return Effect.tap(task, () =>
      Effect.sync(() => console.log(`${name}: ${Math.round(performance.now() - start)} ms`)),
    )
  })
const change = (pattern: string) => {
  for (const file of globSync(pattern, { cwd: directory })) appendFileSync(join(directory, file), "// changed\n")
}

const measure = Effect.gen(function* () {
  const snapshots = yield* Snapshot
  yield* timed(
    "for comparison, git status",
    Effect.sync(() => git(directory, "status", "--porcelain")),
  )
  yield* timed("the first snapshot of 50,000 files", snapshots.track())
  const start = (yield* timed("one without changes", snapshots.track()))!
  change("package-0/folder-0/component-0.ts")
  yield* timed("a tool round that changes one file", snapshots.patch(start))
  change("package-0/folder-[0-4]/*.ts")
  const patch = yield* snapshots.patch(start)
  yield* timed(`a revert of ${patch.files.length} files`, snapshots.revert([patch]))
  const { files } = makeBigTree(join(directory, "node_modules"), 20) // and nobody ignores it
  yield* timed(`the list of ${files} new files`, (yield* Vcs).status())
  yield* timed("a snapshot with them", snapshots.track())
})

await AppRuntime.runPromise(Effect.flatMap(InstanceStore, ({ provide }) => provide({ directory }, measure)))
await AppRuntime.dispose()
