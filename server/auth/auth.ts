import { Context, type Effect, Schema } from "effect"
import type { Auth as Stored } from "../../contract/auth.ts"

export class AuthError extends Schema.TaggedError<AuthError>()("AuthError", {
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect()),
}) {}

/** The stored credentials: one for each provider identifier or server URL. */
export class Auth extends Context.Service<
  Auth,
  {
    readonly all: () => Effect.Effect<Readonly<Record<string, Stored>>>
    readonly get: (key: string) => Effect.Effect<Stored | undefined>
    readonly set: (key: string, credential: Stored) => Effect.Effect<void, AuthError>
    readonly remove: (key: string) => Effect.Effect<void, AuthError>
  }
>()("@kestrune/Auth") {}
