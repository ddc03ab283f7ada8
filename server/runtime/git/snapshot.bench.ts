import { appendFileSync, globSync, realpathSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import { makeBigTree } from "../../../testkit/fixtures/big-tree.ts"
import { git } from "../../../testkit/fixtures/repository.ts"
import { home } from "../../../testkit/setup/home.ts"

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
  /** Also waits for what is done behind the command's back. */
  const command = Effect.fnUntraced(function* (pattern?: string) {
    const { end } = yield* snapshots.begin
    yield* snapshots.around("session")(Effect.sync(() => pattern !== undefined && change(pattern)))
    return (yield* end(() => Effect.succeed(true))).patches
  })
  yield* timed(
    "for comparison, git status",
    Effect.sync(() => git(directory, "status", "--porcelain")),
  )
  yield* timed("the first snapshot of 50,000 files", snapshots.prepare)
  yield* timed("a command that changes nothing", command())
  yield* timed("one that changes a file", command("package-0/folder-0/component-0.ts"))
  const patches = yield* command("package-0/folder-[0-4]/*.ts")
  const undo = Effect.flatMap(snapshots.planUndo({ patches }), (plan) =>
    snapshots.carryOut(plan!.way, { since: Date.now() }),
  )
  yield* timed(`an undo of ${patches[0]!.files.length} files`, undo)
  const { files } = makeBigTree(join(directory, "node_modules"), 20) // and nobody ignores it
  yield* timed(`the list of ${files} new files`, (yield* Vcs).status())
  yield* timed("a command with them", command())
})

await AppRuntime.runPromise(Effect.flatMap(InstanceStore, ({ provide }) => provide({ directory }, measure)))
await AppRuntime.dispose()
