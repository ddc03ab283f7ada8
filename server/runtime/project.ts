import { Context, Schema } from "effect"
import type { Effect } from "effect"
import type { Project as Info, ProjectCommands, ProjectDirectory, ProjectIcon } from "../../contract/project.ts"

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
    readonly fromDirectory: (
      directory: string,
    ) => Effect.Effect<{ readonly project: Info; readonly sandbox: string }, ProjectError>
    readonly list: () => Effect.Effect<ReadonlyArray<Info>>
    readonly get: (projectID: string) => Effect.Effect<Info | undefined>
    readonly initGit: (input: { directory: string; project: Info }) => Effect.Effect<Info, ProjectError>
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

export interface ResolvedProject {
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
    readonly resolve: (directory: string) => Effect.Effect<ResolvedProject, ProjectError>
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
