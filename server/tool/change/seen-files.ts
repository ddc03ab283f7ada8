// What each session last read or wrote of a file, so that nothing newer is written over unseen.
import { Context, Effect, Layer } from "effect"
import { hash } from "node:crypto"
import { readFile, stat } from "node:fs/promises"
import type { SessionID } from "../../../contract/identifier.ts"
import { makeGlobalNode } from "../../runtime/node.ts"
import { Database, databaseNode } from "../../runtime/store/database.ts"
import { realTarget } from "../../runtime/system/path.ts"
import { settings } from "../settings.ts"

export type Content = string | Uint8Array

export class SeenFiles extends Context.Service<
  SeenFiles,
  {
    /** Before a file is shown to the model: what changes from now on, the session doesn't know. */
    readonly look: (sessionID: SessionID, path: string) => Effect.Effect<void>
    /** The session knows that the file holds this, or with nothing that it isn't there. */
    readonly remember: (sessionID: SessionID, path: string, content: Content | undefined) => Effect.Effect<void>
    /** An undo has put these back: what the session knew of them went along. */
    readonly lookAgain: (sessionID: SessionID, paths: ReadonlyArray<string>) => Effect.Effect<void>
    /** Nobody knows what the model thinks of a file that it has never read or written here. */
    readonly recall: (
      sessionID: SessionID,
      path: string,
      content: Content | undefined,
    ) => Effect.Effect<"unseen" | "unchanged" | "changed">
  }
>()("@kestrune/SeenFiles") {}

const fingerprint = (content: Content | undefined) => (content === undefined ? "" : hash("sha1", content))

const layer = Layer.effect(
  SeenFiles,
  Effect.gen(function* () {
    const { db } = yield* Database
    const remember: SeenFiles["Service"]["remember"] = (sessionID, path, content) =>
      // a late call of a session that has been deleted meanwhile
      db`insert or replace into seen_file (session_id, path, hash)
        select id, ${realTarget(path)}, ${fingerprint(content)} from session where id = ${sessionID}`.pipe(Effect.orDie)
    const look: SeenFiles["Service"]["look"] = (sessionID, path) =>
      Effect.promise(async () => {
        const info = await stat(path)
        return info.isFile() && info.size <= settings.largestChangedFile ? { content: await readFile(path) } : undefined
      }).pipe(
        Effect.catchDefect((error) =>
          Effect.succeed((error as NodeJS.ErrnoException).code === "ENOENT" ? { content: undefined } : undefined),
        ),
        Effect.flatMap((found) => (found ? remember(sessionID, path, found.content) : Effect.void)),
      )
    return SeenFiles.of({
      remember,
      look,
      lookAgain: Effect.fnUntraced(function* (sessionID, paths) {
        const rows = yield* Effect.orDie(
          db<{ path: string }>`select path from seen_file where session_id = ${sessionID}`,
        )
        const known = new Set(rows.map(({ path }) => path))
        for (const path of paths) if (known.has(realTarget(path))) yield* look(sessionID, path)
      }),
      recall: (sessionID, path, content) =>
        db<{
          hash: string
        }>`select hash from seen_file where session_id = ${sessionID} and path = ${realTarget(path)}`.pipe(
          Effect.map(([known]) => {
            if (!known) return "unseen"
            return known.hash === fingerprint(content) ? "unchanged" : "changed"
          }),
          Effect.orDie,
        ),
    })
  }),
)

export const seenFilesNode = makeGlobalNode({
  service: SeenFiles,
  implementation: layer,
  dependencies: [databaseNode],
})
