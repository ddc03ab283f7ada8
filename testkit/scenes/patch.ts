// Uncommitted changes travel from one clone to another, whatever the user has configured.
import { deepEqual } from "node:assert/strict"
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import { Vcs } from "../../server/runtime/git/vcs.ts"
import { InstanceStore } from "../../server/runtime/project/instance-store.ts"
import { git, makeRepository, trickyNames, writeFiles } from "../fixtures/repository.ts"

const files = (directory: string) => {
  git(directory, "add", "--all")
  return git(directory, "ls-files", "--stage", "-z").split("\0").filter(Boolean)
}

export default () =>
  Effect.gen(function* () {
    const store = yield* InstanceStore
    const vcs = yield* Vcs
    const { directory, clone, remove } = makeRepository()
    yield* Effect.addFinalizer(() => Effect.sync(remove))
    const settings = join(directory, "../gitconfig")
    writeFileSync(settings, "[diff]\n\tnoprefix = true\n\texternal = echo\n[color]\n\tui = always\n")
    process.env.GIT_CONFIG_GLOBAL = settings

    const [from, to] = [clone("from"), clone("to")]
    writeFiles(from, {
      ...Object.fromEntries(trickyNames.flatMap((name) => [name, `new ${name}`]).map((name) => [name, "changed\n"])),
      "picture.png": Uint8Array.from({ length: 999 }, (_, byte) => byte * 7),
    })
    const patch = yield* store.provide({ directory: from }, vcs.diffRaw())
    const { applied } = yield* store.provide({ directory: to }, vcs.apply({ patch }))
    const [sent, arrived] = [files(from), files(to)]
    deepEqual(arrived, sent)
    return { applied, patch: patch.length, files: arrived.length }
  })
