import { Schema } from "effect"

export const OAuth = Schema.Struct({
  type: Schema.Literal("oauth"),
  refresh: Schema.String,
  access: Schema.String,
  /** When the access token expires, in milliseconds since the epoch. */
  expires: Schema.Int.check(Schema.isGreaterThanOrEqualTo(0)),
  accountId: Schema.optionalKey(Schema.String),
  /** The issuer or enterprise server that the tokens belong to. */
  enterpriseUrl: Schema.optionalKey(Schema.String),
}).annotate({ identifier: "OAuth" })
export type OAuth = typeof OAuth.Type

export const ApiAuth = Schema.Struct({
  type: Schema.Literal("api"),
  key: Schema.String,
  metadata: Schema.optionalKey(Schema.Record(Schema.String, Schema.String)),
}).annotate({ identifier: "ApiAuth" })

export const WellKnownAuth = Schema.Struct({
  type: Schema.Literal("wellknown"),
  key: Schema.String,
  token: Schema.String,
}).annotate({ identifier: "WellKnownAuth" })

/** One stored credential of a provider or server. */
export const Auth = Schema.Union([OAuth, ApiAuth, WellKnownAuth]).annotate({ identifier: "Auth" })
export type Auth = typeof Auth.Type
