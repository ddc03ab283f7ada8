import { Context, type Effect } from "effect"
import type { SqlClient } from "effect/sql"
import { unbound } from "./node.ts"

/** The server's SQLite file, at the newest schema: `tables.ts` shows it. */
export class Database extends Context.Service<
  Database,
  {
    /**
     * Runs statements: db<Row>`select … where id = ${id}`, db`insert into todo ${db.insert(columns(row))}`.
     * A statement's error is a fault of ours: end with `Effect.orDie`.
     */
    readonly db: SqlClient.SqlClient
    /**
     * All of the body's statements or none. It holds the write lock, and the whole server waits for it: nothing slow
     * inside. What has to follow only a commit goes into `db.afterCommit`.
     */
    readonly transaction: <A, E, R>(body: Effect.Effect<A, E, R>) => Effect.Effect<A, E, R>
  }
>()("@kestrune/Database") {}

type Column = string | number | null

/** A record as SQLite takes it: absent is null, true is 1, objects and lists are JSON. */
export const columns = (record: Readonly<Record<string, unknown>>): Record<string, Column> =>
  Object.fromEntries(Object.entries(record).map(([name, value]) => [name, column(value)]))

const column = (value: unknown): Column => {
  if (value === undefined || value === null) return null
  if (typeof value === "boolean") return Number(value)
  return typeof value === "string" || typeof value === "number" ? value : JSON.stringify(value)
}

export const databaseNode = unbound(Database, "global")
