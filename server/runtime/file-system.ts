import { Context, Schema } from "effect"
import type { Effect, FileSystem, PlatformError } from "effect"

export class FileSystemError extends Schema.TaggedError<FileSystemError>()("FileSystemError", {
  method: Schema.String,
  cause: Schema.optionalKey(Schema.Defect()),
}) {}

export interface DirectoryEntry {
  readonly name: string
  readonly type: "directory" | "symlink" | "file" | "other"
}

export interface GlobOptions {
  readonly cwd?: string
  /** Answer absolute paths instead of paths relative to `cwd`. */
  readonly absolute?: boolean
  /** Leave directories out. */
  readonly include?: "file"
  /** Find names that begin with a dot. */
  readonly dot?: boolean
  /** Look into linked directories. */
  readonly symlink?: boolean
}

type Result<A, E = PlatformError.PlatformError> = Effect.Effect<A, E>

/** The platform's file operations, unchanged, and what the server adds to them. */
export class FSUtil extends Context.Service<
  FSUtil,
  Omit<FileSystem.FileSystem, "glob" | "readDirectoryEntries"> & {
    readonly existsSafe: (path: string) => Result<boolean, never>
    /** Nothing when the file does not exist or may not be read. */
    readonly readFileStringSafe: (path: string) => Result<string | undefined>
    readonly isFile: (path: string) => Result<boolean, never>
    readonly isDir: (path: string) => Result<boolean, never>
    readonly readDirectoryEntries: (directory: string) => Result<ReadonlyArray<DirectoryEntry>, FileSystemError>
    /** The real path; the absolute one when nothing is there. */
    readonly resolve: (path: string) => Result<string, never>
    readonly readJson: (path: string) => Result<unknown, PlatformError.PlatformError | FileSystemError>
    readonly writeJson: (path: string, value: unknown, mode?: number) => Result<void>
    readonly ensureDir: (path: string) => Result<void>
    readonly writeWithDirs: (path: string, content: string | Uint8Array) => Result<void>
    /** Existing paths of the name in `start` and above it, nearest first, up to and including `stop`. */
    readonly findUp: (name: string, start: string, stop?: string) => Result<string[], never>
    readonly up: (options: { targets: ReadonlyArray<string>; start: string; stop?: string }) => Result<string[], never>
    readonly globUp: (pattern: string, start: string, stop?: string) => Result<string[], FileSystemError>
    /** In no particular order. */
    readonly glob: (pattern: string, options?: GlobOptions) => Result<string[], FileSystemError>
    readonly globMatch: (pattern: string, path: string) => boolean
  }
>()("@kestrune/FileSystem") {}
