import { Context, Effect, Layer, Schema } from "effect"
import { randomUUID } from "node:crypto"
import { basename, dirname, join, parse, resolve as absolute, sep } from "node:path"
import { globalProjectID, Project as Info, ProjectUpdated } from "../../../contract/project.ts"
import type { ProjectCommands, ProjectDirectory, ProjectIcon } from "../../../contract/project.ts"
import { GlobalBus } from "../store/bus.ts"
import { columns, Database, databaseNode } from "../store/database.ts"
import type { Statement } from "effect/sql"
import { FSUtil, fsUtilNode } from "../system/file-system.ts"
import { Git, gitNode } from "../git/git.ts"
import { repositoryAt } from "../git/git-repository.ts"
import { moveStore } from "../git/snapshot-store.ts"
import { Global, globalNode } from "../global.ts"
import { fastHash } from "../hash.ts"
import { withLock } from "../system/lock.ts"
import { contains, resolve as realPath } from "../system/path.ts"
import { makeGlobalNode } from "../node.ts"

export class ProjectNotFoundError extends Schema.TaggedError<ProjectNotFoundError>()("Project.NotFoundError", {
  projectID: Schema.String,
}) {}

export class ProjectError extends Schema.TaggedError<ProjectError>()("ProjectError", {
  directory: Schema.String,
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect()),
}) {}

/** The projects that the server knows. */
export class Project extends Context.Service<
  Project,
  {
    /** The project that owns the directory, which is recorded at first sight, and the root of its checkout. */
    readonly fromDirectory: (directory: string) => Effect.Effect<{ readonly project: Info; readonly sandbox: string }>
    readonly list: () => Effect.Effect<ReadonlyArray<Info>>
    readonly get: (projectID: string) => Effect.Effect<Info | undefined>
    readonly initGit: (input: { directory: string; project: Info }) => Effect.Effect<Info, ProjectError>
    /** What isn't given stays, within the icon too. */
    readonly update: (input: {
      projectID: string
      name?: string
      icon?: ProjectIcon
      commands?: ProjectCommands
    }) => Effect.Effect<Info, ProjectNotFoundError>
    /** The project's further checkouts that still exist. */
    readonly sandboxes: (projectID: string) => Effect.Effect<ReadonlyArray<string>>
    readonly addSandbox: (projectID: string, directory: string) => Effect.Effect<void>
    readonly removeSandbox: (projectID: string, directory: string) => Effect.Effect<void>
  }
>()("@kestrune/Project") {}

interface ResolvedProject {
  /** Of a second clone that was never opened: that of the first one. */
  readonly id: string
  /** The work tree's root, or the file system's for "global". */
  readonly directory: string
  readonly vcs?: { readonly type: "git"; readonly store: string }
  /** The identifier that the repository's id file holds. */
  readonly previous?: string
}

/** Which project a directory belongs to. */
export class ProjectV2 extends Context.Service<
  ProjectV2,
  {
    readonly directories: (input: { projectID: string }) => Effect.Effect<ReadonlyArray<ProjectDirectory>>
    readonly resolve: (directory: string) => Effect.Effect<ResolvedProject>
    /** Writes the identifier into the repository, so that it stays the same without a remote. */
    readonly commit: (input: { store: string; id: string }) => Effect.Effect<void>
  }
>()("@kestrune/ProjectV2") {}

/** Which directories belong to a project, and how each was made. */
export class ProjectDirectories extends Context.Service<
  ProjectDirectories,
  {
    /** True when a row was written. Both changes may run inside a transaction that is open in the calling fiber. */
    readonly create: (input: {
      projectID: string
      directory: string
      strategy?: string
      /** What happens to a known directory: "ignore" unless told otherwise. */
      behavior?: "ignore" | "replace"
    }) => Effect.Effect<boolean>
    readonly remove: (input: { projectID: string; directory: string }) => Effect.Effect<boolean>
    readonly list: (projectID: string) => Effect.Effect<ReadonlyArray<ProjectDirectory>>
    readonly contains: (input: { projectID: string; directory: string }) => Effect.Effect<boolean>
    readonly get: (input: { projectID: string; directory: string }) => Effect.Effect<ProjectDirectory | undefined>
  }
>()("@kestrune/ProjectDirectories") {}

interface DirectoryRow {
  readonly directory: string
  readonly strategy: string | null
}
const toDirectory = ({ directory, strategy }: DirectoryRow): ProjectDirectory => ({
  directory,
  ...(strategy !== null && { strategy }),
})

export const projectDirectoriesNode = makeGlobalNode({
  service: ProjectDirectories,
  dependencies: [databaseNode],
  implementation: Layer.effect(
    ProjectDirectories,
    Effect.gen(function* () {
      const { db } = yield* Database
      const rows = (condition: Statement.Fragment) =>
        db<DirectoryRow>`select directory, strategy from project_directory where ${condition}
          order by time_created desc, directory`.pipe(
          Effect.orDie,
          Effect.map((found) => found.map(toDirectory)),
        )
      const get: ProjectDirectories["Service"]["get"] = Effect.fn("ProjectDirectories.get")((input) =>
        Effect.map(rows(db`project_id = ${input.projectID} and directory = ${input.directory}`), ([found]) => found),
      )
      return ProjectDirectories.of({
        create: Effect.fn("ProjectDirectories.create")(function* ({ projectID, directory, strategy, behavior }) {
          const row = columns({ project_id: projectID, directory, strategy, time_created: Date.now() })
          const conflict =
            behavior === "replace"
              ? db`do update set strategy = excluded.strategy where strategy is not excluded.strategy`
              : db`do nothing`
          const written = yield* db`insert into project_directory ${db.insert(row)}
            on conflict (project_id, directory) ${conflict} returning directory`
          return written.length > 0
        }, Effect.orDie),
        remove: Effect.fn("ProjectDirectories.remove")(function* ({ projectID, directory }) {
          const removed = yield* db`delete from project_directory
            where project_id = ${projectID} and directory = ${directory} returning directory`
          return removed.length > 0
        }, Effect.orDie),
        list: Effect.fn("ProjectDirectories.list")((projectID) => rows(db`project_id = ${projectID}`)),
        contains: Effect.fn("ProjectDirectories.contains")((input) =>
          Effect.map(get(input), (found) => found !== undefined),
        ),
        get,
      })
    }),
  ),
})

/** Host and path of a remote, the same for every way to write it. Nothing for a local one. */
export const remoteKey = (remote: string): string | undefined => {
  const text = remote.trim()
  const url = text.includes("://") && URL.canParse(text) ? new URL(text) : undefined
  if (url?.protocol === "file:") return undefined
  const [, , host, path] = url
    ? [undefined, undefined, url.hostname, url.pathname]
    : (/^([^@/:]+@)?([^/:]{2,}):(.+)$/.exec(text) ?? []) // a single letter is a drive
  const plain = path
    ?.replace(/^\/+/, "")
    .replace(/\.git\/?$/, "")
    .replace(/\/+$/, "")
  return host && plain ? `${host.toLowerCase()}/${plain}` : undefined
}

/** A clone beside another one of its project: it keeps the identifier that it was given here. */
const clonePrefix = "clone-"

/** The object store that a folder's checkout uses. */
const storeAt = (worktree: string) =>
  Effect.promise(async () => {
    const repository = await repositoryAt(worktree)
    return repository && realPath(repository.commonDirectory)
  })

export const projectV2Node = makeGlobalNode({
  service: ProjectV2,
  dependencies: [fsUtilNode, gitNode, projectDirectoriesNode],
  implementation: Layer.effect(
    ProjectV2,
    Effect.gen(function* () {
      const files = yield* FSUtil
      const git = yield* Git
      const directories = yield* ProjectDirectories
      const idFile = (store: string) => join(store, "kestrune")
      return ProjectV2.of({
        directories: Effect.fn("Project.directories")(({ projectID }) => directories.list(projectID)),
        resolve: Effect.fn("Project.resolve")(function* (directory) {
          const repository = yield* git.discover(directory)
          if (!repository) return { id: globalProjectID, directory: parse(absolute(directory)).root }
          const store = repository.commonDirectory
          const text = yield* Effect.orElseSucceed(files.readFileString(idFile(store)), () => "")
          const previous = text.trim() || undefined
          const isClone = previous?.startsWith(clonePrefix)
          const key = isClone ? undefined : remoteKey((yield* git.remoteUrl(repository)) ?? "")
          const id = key
            ? fastHash(`git-remote:${key}`)
            : // in a long history the first commit takes seconds to find
              (previous ?? (yield* git.rootCommits(repository))[0] ?? globalProjectID)
          return { id, directory: repository.worktree, vcs: { type: "git", store }, ...(previous && { previous }) }
        }),
        commit: Effect.fn("Project.commit")(({ store, id }) => Effect.ignore(files.writeFileString(idFile(store), id))),
      })
    }),
  ),
})

interface ProjectRow {
  readonly id: string
  readonly worktree: string
  readonly vcs: string | null
  readonly name: string | null
  readonly icon_url: string | null
  readonly icon_url_override: string | null
  readonly icon_color: string | null
  readonly time_created: number
  readonly time_updated: number
  readonly time_initialized: number | null
  readonly sandboxes: string
  readonly commands: string | null
}

const present = <const Fields extends Readonly<Record<string, unknown>>>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null && value !== undefined))

/** Where the worktrees lie that the server makes, a folder for each project. */
export const managedWorktrees = (data: string): string => join(realPath(data), "worktree")

const fromRow = (row: ProjectRow): Info => {
  const icon = present({ url: row.icon_url, override: row.icon_url_override, color: row.icon_color })
  return {
    id: row.id,
    worktree: row.worktree,
    ...(row.vcs === "git" && { vcs: "git" }),
    ...present({ name: row.name }),
    ...(Object.keys(icon).length > 0 && { icon }),
    ...(row.commands !== null && { commands: JSON.parse(row.commands) as ProjectCommands }),
    time: {
      created: row.time_created,
      updated: row.time_updated,
      ...present({ initialized: row.time_initialized }),
    },
    sandboxes: JSON.parse(row.sandboxes) as string[],
  }
}

export const projectNode = makeGlobalNode({
  service: Project,
  dependencies: [databaseNode, fsUtilNode, gitNode, globalNode, projectV2Node, projectDirectoriesNode],
  implementation: Layer.effect(
    Project,
    Effect.gen(function* () {
      const { db, transaction } = yield* Database
      const files = yield* FSUtil
      const git = yield* Git
      const { data } = yield* Global
      const resolver = yield* ProjectV2
      const directories = yield* ProjectDirectories

      const managed = managedWorktrees(data)
      const infoOf = (row: ProjectRow): Info => {
        const info = fromRow(row)
        return { ...info, managed: info.sandboxes.filter((directory) => contains(managed, directory)) }
      }
      const get: Project["Service"]["get"] = Effect.fn("Project.get")(function* (projectID) {
        const [row] = yield* Effect.orDie(db<ProjectRow>`select * from project where id = ${projectID}`)
        return row && infoOf(row)
      })

      const announce = (project: Info) =>
        GlobalBus.emit("event", { directory: "global", payload: { type: ProjectUpdated.type, properties: project } })

      /** Changes a row and tells the pages; nothing when there is no such project. */
      const change = Effect.fnUntraced(function* (projectID: string, fields: Readonly<Record<string, unknown>>) {
        const values = columns({ ...fields, time_updated: Date.now() })
        yield* Effect.orDie(db`update project set ${db.update(values)} where id = ${projectID}`)
        const project = yield* get(projectID)
        if (project) announce(project)
        return project
      })

      const editSandboxes = (projectID: string, edit: (before: ReadonlyArray<string>) => ReadonlyArray<string>) =>
        transaction(
          Effect.gen(function* () {
            const before = (yield* get(projectID))?.sandboxes
            const sandboxes = before && edit(before)
            if (sandboxes?.length !== before?.length) yield* change(projectID, { sandboxes })
          }),
        )
      const addSandbox: Project["Service"]["addSandbox"] = Effect.fn("Project.addSandbox")((projectID, directory) =>
        editSandboxes(projectID, (sandboxes) =>
          sandboxes.includes(directory) ? sandboxes : [...sandboxes, directory],
        ),
      )

      const removeSandbox: Project["Service"]["removeSandbox"] = Effect.fn("Project.removeSandbox")(
        (projectID, directory) =>
          editSandboxes(projectID, (sandboxes) => sandboxes.filter((sandbox) => sandbox !== directory)),
      )

      const insert = (row: Readonly<Record<string, unknown>>) => {
        const now = Date.now()
        const whole = columns({ ...row, sandboxes: [], time_created: now, time_updated: now })
        return db`insert into project ${db.insert(whole)} on conflict (id) do nothing`
      }

      /** Two clones are two projects, though their remote is one: only what shares the object store is a worktree. */
      const identify = Effect.fnUntraced(function* (id: string, store: string) {
        const owner = (yield* get(id))?.worktree
        const other = owner && (yield* storeAt(owner))
        return other && other !== realPath(store) ? clonePrefix + fastHash(store) : id
      })

      const within = (root: string, column = "directory") => {
        const inside = root.endsWith(sep) ? root : root + sep
        return db`(${db(column)} = ${root} or substr(${db(column)}, 1, length(${inside})) = ${inside})`
      }

      /** git's linked worktrees and the repository name each other by their places. */
      const repairWorktrees = Effect.fnUntraced(
        function* (from: string, to: string) {
          const repository = yield* Effect.promise(() => repositoryAt(to))
          const linked = repository ? (yield* git.listWorktrees(repository)).slice(1) : []
          if (!repository || !linked.length) return
          const inside = linked.flatMap(({ directory }) =>
            contains(from, directory) ? [to + directory.slice(from.length)] : [],
          )
          yield* git.run(repository, ["worktree", "repair", ...inside], { operation: "worktree repair" })
        },
        Effect.catch((error) => Effect.logWarning("worktrees stay cut off", error)),
      )

      /** A renamed folder takes along what was kept for it under its old name. */
      const follow = Effect.fnUntraced(function* (id: string, from: string, to: string) {
        const own = db`session_id in (select id from session where project_id = ${id} and ${within(from)})`
        yield* db`update or ignore seen_file set path = ${to} || substr(path, length(${from}) + 1)
          where ${own} and ${within(from, "path")}`
        yield* Effect.catchCause(
          Effect.promise(() => moveStore(data, from, to)),
          (cause) => Effect.logWarning("snapshots stay behind", { from, to }, cause),
        )
        for (const table of ["session", "workspace", "project_directory"])
          yield* db`update or ignore ${db(table)} set directory = ${to} || substr(directory, length(${from}) + 1)
            where project_id = ${id} and ${within(from)}`
        yield* db.afterCommit(repairWorktrees(from, to))
      })

      /** What the checkout had under an earlier identifier gets the new one. */
      const rename = Effect.fnUntraced(function* (old: ProjectRow, id: string, previous: string | undefined) {
        const { name, icon_url, icon_url_override, icon_color, commands, time_created, time_initialized } = old
        const kept = { name, icon_url, icon_url_override, icon_color, commands, time_created, time_initialized }
        yield* db`update project set ${db.update(kept)} where id = ${id} and name is null`
        // another repository in the same place may do nothing that the user allowed the old one
        const answers = old.id === previous ? ["permission"] : []
        for (const table of ["session", "workspace", "project_directory", ...answers])
          yield* db`update or ignore ${db(table)} set project_id = ${id} where project_id = ${old.id}`
        for (const table of ["permission", "project_directory"])
          yield* db`delete from ${db(table)} where project_id = ${old.id}`
        for (const sandbox of fromRow(old).sandboxes) yield* addSandbox(id, sandbox)
        yield* db`delete from project where id = ${old.id}`
      })

      /**
       * Brings together what was kept for this checkout while it had another identifier, none, or another place. At
       * every opening: the file that names the identifier is one for all checkouts, and the first of them writes it.
       */
      const gather = Effect.fnUntraced(function* (
        id: string,
        worktree: string,
        { directory, previous }: ResolvedProject,
      ) {
        const known = yield* db<ProjectRow>`select * from project where id <> ${globalProjectID} and (
          ${db.in("id", previous ? [id, previous] : [id])} or worktree = ${worktree}
          or id in (select project_id from project_directory where directory = ${directory}))`
        // named after its place alone: there may have been another one
        if (id.startsWith(clonePrefix) && previous !== id) yield* db`delete from permission where project_id = ${id}`
        for (const old of known) {
          const isElsewhere = old.worktree !== worktree
          const isGone = isElsewhere && !(yield* files.isDir(old.worktree))
          // a fresh clone, or one that was known beside it, isn't the folder that has gone
          const isMoved = isGone && old.id === previous && !fromRow(old).sandboxes.includes(directory)
          if (isMoved) yield* follow(old.id, old.worktree, worktree)
          if (old.id === id && isElsewhere && !(yield* storeAt(old.worktree))) {
            yield* db`update project set worktree = ${worktree} where id = ${id}`
            yield* removeSandbox(id, worktree)
          }
          if (old.id !== id && (isMoved || old.worktree === worktree)) yield* rename(old, id, previous)
        }
        const strangers = db.in("project_id", [
          globalProjectID,
          ...known.map((old) => old.id).filter((old) => old !== id),
        ])
        for (const table of ["session", "workspace"])
          yield* db`update ${db(table)} set project_id = ${id}
            where ${strangers} and ${db.or([within(directory), within(worktree)])}`
        yield* db`delete from project_directory where ${strangers} and directory = ${directory}`
        // answers of a folder without a repository are kept under its path. A clone is no such folder any more
        const answers = yield* db`select id from permission where project_id = ${directory} limit 1`
        if (answers.length) {
          const repository = previous ? undefined : yield* git.discover(directory)
          if (!repository || !(yield* git.remoteUrl(repository)))
            yield* db`update or ignore permission set project_id = ${id} where project_id = ${directory}`
          yield* db`delete from permission where project_id = ${directory}`
        }
        for (const old of known) if (old.id !== id) yield* removeSandbox(old.id, directory)
      })

      const record = Effect.fnUntraced(function* (found: ResolvedProject, store: string) {
        const { directory: sandbox, previous } = found
        const id = yield* identify(found.id, store)
        const worktree = basename(store) === ".git" ? dirname(store) : sandbox
        const before = yield* get(id)
        yield* transaction(Effect.andThen(insert({ id, worktree, vcs: "git" }), gather(id, worktree, found)))
        if (previous !== id) yield* resolver.commit({ store, id })
        yield* directories.create({ projectID: id, directory: sandbox })
        const project = (yield* get(id))!
        if (project.worktree !== before?.worktree) announce(project)
        if (project.worktree !== sandbox) yield* addSandbox(id, sandbox)
        return (yield* get(id))!
      }, Effect.orDie)

      const open = Effect.fnUntraced(function* (directory: string) {
        const found = yield* resolver.resolve(directory)
        const { id, directory: sandbox, vcs } = found
        if (vcs && id !== globalProjectID)
          return { project: yield* withLock(`project:${id}`)(record(found, vcs.store)), sandbox, store: vcs.store }
        const known = yield* get(globalProjectID)
        if (!known) yield* Effect.orDie(insert({ id: globalProjectID, worktree: parse(sandbox).root }))
        const project = known ?? (yield* get(globalProjectID))!
        if (!known) announce(project)
        // what was kept for a repository that is no more. A workspace belongs to its project, with git or without
        if (yield* files.isDir(directory))
          yield* Effect.orDie(db`update session set project_id = ${globalProjectID}
            where directory = ${directory} and workspace_id is null`)
        // a repository without a commit has no identifier of its own yet
        return { project: vcs ? { ...project, worktree: sandbox, vcs: vcs.type } : project, sandbox }
      })

      const fromDirectory: Project["Service"]["fromDirectory"] = Effect.fn("Project.fromDirectory")(
        function* (directory) {
          const { project, sandbox, store } = yield* open(directory)
          if (!store) return { project, sandbox }
          // earlier versions took every clone for a worktree of the first
          for (const other of project.sandboxes) {
            const its = yield* storeAt(other)
            if (its && its !== realPath(store)) yield* open(other)
          }
          return { project: (yield* get(project.id))!, sandbox }
        },
      )

      return Project.of({
        fromDirectory,
        get,
        list: Effect.fn("Project.list")(() =>
          db<ProjectRow>`select * from project order by time_updated desc, id`.pipe(
            Effect.orDie,
            Effect.map((rows) => rows.map(infoOf)),
          ),
        ),
        initGit: Effect.fn("Project.initGit")(
          function* ({ directory, project }) {
            if (project.vcs && project.id !== globalProjectID) return project
            if (!(yield* git.discover(directory)))
              yield* Effect.mapError(
                git.init(directory),
                (cause) => new ProjectError({ directory, message: cause.message, cause }),
              )
            // there is no commit yet that could name it
            const { id, vcs } = yield* resolver.resolve(directory)
            if (vcs && id === globalProjectID) yield* resolver.commit({ store: vcs.store, id: fastHash(randomUUID()) })
            return (yield* fromDirectory(directory)).project
          },
          (effect, { directory }) => withLock(`git-init:${directory}`)(effect),
        ),
        update: Effect.fn("Project.update")(function* ({ projectID, name, icon, commands }) {
          const { url: icon_url, override: icon_url_override, color: icon_color } = icon ?? {}
          const given = present({ name, icon_url, icon_url_override, icon_color, commands })
          const project = yield* change(projectID, given)
          return project ?? (yield* new ProjectNotFoundError({ projectID }))
        }),
        sandboxes: Effect.fn("Project.sandboxes")(function* (projectID) {
          return yield* Effect.filter((yield* get(projectID))?.sandboxes ?? [], files.isDir)
        }),
        addSandbox,
        removeSandbox,
      })
    }),
  ),
})
