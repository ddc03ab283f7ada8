import { tmpdir } from "node:os"
import { Effect } from "effect"
import { InstanceRef } from "../../server/runtime/project/instance.ts"
import { Database } from "../../server/runtime/store/database.ts"

/** Runs the task in an instance of a project that exists only in the database. */
export const inInstance =
  (directory = tmpdir(), projectID = "project") =>
  <A, E, R>(task: Effect.Effect<A, E, R>) =>
    Effect.gen(function* () {
      const { db } = yield* Database
      const time = { created: Date.now(), updated: Date.now() }
      const row = { id: projectID, worktree: directory, sandboxes: "[]", time_created: 0, time_updated: 0 }
      yield* Effect.orDie(db`insert into project ${db.insert(row)} on conflict do nothing`)
      const project = { id: projectID, worktree: directory, sandboxes: [], time }
      return yield* Effect.provideService(task, InstanceRef, { directory, worktree: directory, project })
    })
