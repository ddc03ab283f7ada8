// Programs that the server runs. All of them get the environment of `childEnvironment`.
import { Context, Schema } from "effect"
import type { Duration, Effect, Stream } from "effect"
import type { ChildProcess, ChildProcessSpawner } from "effect/process"

export class AppProcessError extends Schema.TaggedError<AppProcessError>()("AppProcessError", {
  command: Schema.String,
  exitCode: Schema.optionalKey(Schema.Finite),
  stderr: Schema.optionalKey(Schema.String),
  cause: Schema.optionalKey(Schema.Defect()),
}) {}

export interface RunOptions {
  readonly timeout?: Duration.Input
  readonly signal?: AbortSignal
  readonly stdin?: string | Uint8Array
  /** Capture both outputs as one, in the order in which they came. */
  readonly combineOutput?: boolean
  readonly maxOutputBytes?: number
  readonly maxErrorBytes?: number
}

export interface RunResult {
  readonly command: string
  readonly exitCode: number
  readonly stdout: Uint8Array
  readonly stderr: Uint8Array
  readonly stdoutTruncated: boolean
  readonly stderrTruncated: boolean
  /** Only with `combineOutput`; the separate outputs are empty then. */
  readonly output?: Uint8Array
  readonly outputTruncated?: boolean
}

export interface StreamOptions {
  readonly signal?: AbortSignal
  /** Any other exit code fails the stream at its end. */
  readonly okExitCodes?: ReadonlyArray<number>
  readonly includeStderr?: boolean
  readonly maxErrorBytes?: number
}

/** Runs programs for services. A child never outlives its run, and takes the programs that it started along. */
export class AppProcess extends Context.Service<
  AppProcess,
  ChildProcessSpawner.ChildProcessSpawner["Service"] & {
    /** An exit code other than 0 is a result, not a failure. */
    readonly run: (command: ChildProcess.Command, options?: RunOptions) => Effect.Effect<RunResult, AppProcessError>
    /** The output's lines that aren't empty. */
    readonly runStream: (
      command: ChildProcess.Command,
      options?: StreamOptions,
    ) => Stream.Stream<string, AppProcessError>
  }
>()("@kestrune/AppProcess") {}
