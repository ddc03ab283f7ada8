import { Data } from "effect"

// Named errors: `name` and `data` are what a client gets. `data.message` may quote the user's file, which can hold a
// key in clear text, so `message`, which reaches logs, never does.

export class ConfigJsonError extends Data.TaggedError("ConfigJsonError")<{
  readonly data: { readonly path: string; readonly message: string }
  readonly message: string
}> {}

export interface Issue {
  readonly message: string
  readonly path: ReadonlyArray<string>
}

export class ConfigInvalidError extends Data.TaggedError("ConfigInvalidError")<{
  readonly data: { readonly path: string; readonly issues?: ReadonlyArray<Issue>; readonly message?: string }
}> {
  /** What is wrong, without the file's name. */
  get reason() {
    const { issues, message = "" } = this.data
    return issues?.map((issue) => `${issue.path.join(".")}: ${issue.message}`).join("; ") ?? message
  }
  override get message() {
    return `The configuration "${this.data.path}" is not valid: ${this.reason}`
  }
}

export type ConfigError = ConfigJsonError | ConfigInvalidError
