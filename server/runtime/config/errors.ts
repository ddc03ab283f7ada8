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
  override get message() {
    const { path, issues, message } = this.data
    const lines = issues?.map((issue) => `${issue.path.join(".")}: ${issue.message}`) ?? [message]
    return `The configuration "${path}" is not valid: ${lines.join("; ")}`
  }
}

export type ConfigError = ConfigJsonError | ConfigInvalidError
