// Signs the user in to a provider in the ways that the plug-ins offer.
import { Context, type Effect, Schema } from "effect"
import type { ProviderAuthAuthorization, ProviderAuthMethods } from "../../contract/provider-auth.ts"
import type { AuthError } from "./auth.ts"

export class ProviderAuthOauthMissing extends Schema.TaggedError<ProviderAuthOauthMissing>()(
  "ProviderAuthOauthMissing",
  { providerID: Schema.String },
) {}
export class ProviderAuthOauthCodeMissing extends Schema.TaggedError<ProviderAuthOauthCodeMissing>()(
  "ProviderAuthOauthCodeMissing",
  { providerID: Schema.String },
) {}
export class ProviderAuthOauthCallbackFailed extends Schema.TaggedError<ProviderAuthOauthCallbackFailed>()(
  "ProviderAuthOauthCallbackFailed",
  {},
) {}
export class ProviderAuthValidationFailed extends Schema.TaggedError<ProviderAuthValidationFailed>()(
  "ProviderAuthValidationFailed",
  { field: Schema.String, message: Schema.String },
) {}

export class ProviderAuth extends Context.Service<
  ProviderAuth,
  {
    readonly methods: () => Effect.Effect<ProviderAuthMethods>
    /** Nothing when the method needs no step in a browser. */
    readonly authorize: (input: {
      readonly providerID: string
      readonly method: number
      readonly inputs?: Readonly<Record<string, string>> | undefined
    }) => Effect.Effect<ProviderAuthAuthorization | undefined, ProviderAuthValidationFailed>
    /** Waits until the user has approved, and stores the credential. */
    readonly callback: (input: {
      readonly providerID: string
      readonly method: number
      readonly code?: string | undefined
    }) => Effect.Effect<
      void,
      ProviderAuthOauthMissing | ProviderAuthOauthCodeMissing | ProviderAuthOauthCallbackFailed | AuthError
    >
  }
>()("@kestrune/ProviderAuth") {}
