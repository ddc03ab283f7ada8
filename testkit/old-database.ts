// Database files as earlier versions of the server left them.
import { DatabaseSync } from "node:sqlite"
import { legacyJournal } from "../server/runtime/migrations.ts"

const tables = `
create table project (id text primary key, worktree text not null, vcs text, name text, icon_url text,
  icon_url_override text, icon_color text, time_created integer not null, time_updated integer not null,
  time_initialized integer, sandboxes text not null, commands text);
create table session (id text primary key, project_id text not null references project (id) on delete cascade,
  workspace_id text, parent_id text, slug text not null, directory text not null, path text, title text not null,
  version text not null, share_url text, summary_additions integer, summary_deletions integer, summary_files integer,
  summary_diffs text, metadata text, revert text, permission text, agent text, model text,
  time_created integer not null, time_updated integer not null, time_compacting integer, time_archived integer);
create table message (id text primary key, session_id text not null references session (id) on delete cascade,
  time_created integer not null, time_updated integer not null, data text not null);
insert into project values ('pro_1', '/work', 'git', null, null, null, null, 1, 1, null, '[]', null);
insert into session (id, project_id, slug, directory, title, version, time_created, time_updated)
  values ('ses_1', 'pro_1', 'calm-owl', '/work', 'First', '1.0.0', 1, 1), ('ses_2', 'pro_1', 'x', '/work', 'Second', '1.0.0', 2, 2);
insert into message values
  ('msg_1', 'ses_1', 1, 1, '{"role":"user","cost":9}'),
  ('msg_2', 'ses_1', 2, 2, '{"role":"assistant","cost":0.5,"tokens":{"input":10,"cache":{"read":7}}}'),
  ('msg_3', 'ses_1', 3, 3, '{"role":"assistant","cost":1.25,"tokens":{"input":5}}');`

const workspace = (name: string) => `
create table workspace (id text primary key, type text not null, ${name} branch text, directory text, extra text,
  project_id text not null references project (id) on delete cascade);
insert into workspace (id, type, project_id) values ('wrk_1', 'worktree', 'pro_1');`

const journals = {
  /** The later form: migrations by name. */
  named: `${workspace("name text not null default '',")}
    create table ${legacyJournal} (name text);
    insert into ${legacyJournal} values ('20260410174513_workspace-name'), (null);`,
  /** The earlier form: migrations by the time of their making. */
  timed: `${workspace("name text not null default '',")}
    create table ${legacyJournal} (created_at integer);
    insert into ${legacyJournal} values (${Date.UTC(2026, 3, 10, 17, 45, 13)}), (null);`,
  /** From before every journal. */
  none: workspace(""),
}
export type Journal = keyof typeof journals

/** Two sessions, the first with three messages, and a workspace. */
export const writeOldDatabase = (path: string, journal: Journal) => {
  const file = new DatabaseSync(path)
  file.exec(tables + journals[journal])
  file.close()
}
