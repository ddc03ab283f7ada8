// An outside service that the agent can be connected to, with the ways to connect it.
import { Schema } from "effect"
import { define } from "./event.ts"
import { ConnectionID, CredentialID } from "./identifier.ts"
import { SelectPrompt, TextPrompt } from "./provider-auth.ts"

const Prompt = Schema.Union([
  TextPrompt.annotate({ identifier: "Integration.TextPrompt" }),
  SelectPrompt.annotate({ identifier: "Integration.SelectPrompt" }),
])

export const OAuthMethod = Schema.Struct({
  id: Schema.String,
  type: Schema.Literal("oauth"),
  label: Schema.String,
  prompts: Schema.optional(Schema.Array(Prompt)),
}).annotate({ identifier: "Integration.OAuthMethod" })
export type OAuthMethod = typeof OAuthMethod.Type

export const IntegrationMethod = Schema.Union([
  OAuthMethod,
  Schema.Struct({ type: Schema.Literal("key"), label: Schema.optional(Schema.String) }).annotate({
    identifier: "Integration.KeyMethod",
  }),
  Schema.Struct({ type: Schema.Literal("env"), names: Schema.Array(Schema.String) }).annotate({
    identifier: "Integration.EnvMethod",
  }),
]).annotate({ identifier: "Integration.Method" })
export type IntegrationMethod = typeof IntegrationMethod.Type

/** The answers to a method's prompts, by their keys. */
export const Inputs = Schema.Record(Schema.String, Schema.String).annotate({ identifier: "Integration.Inputs" })
export type Inputs = typeof Inputs.Type

/** Where a credential is, never what it is. */
export const Connection = Schema.Union([
  Schema.Struct({ type: Schema.Literal("credential"), id: CredentialID, label: Schema.String }),
  Schema.Struct({ type: Schema.Literal("env"), name: Schema.String }),
]).annotate({ identifier: "Integration.Connection" })
export type Connection = typeof Connection.Type

export const IntegrationInfo = Schema.Struct({
  id: Schema.String,
  name: Schema.String,
  methods: Schema.Array(IntegrationMethod),
  /** The first is the one in use. */
  connections: Schema.Array(Connection),
}).annotate({ identifier: "Integration.Info" })
export type IntegrationInfo = typeof IntegrationInfo.Type

export const AttemptID = ConnectionID.annotate({ identifier: "Integration.AttemptID" })
const time = Schema.Struct({ created: Schema.Finite, expires: Schema.Finite })

export const Attempt = Schema.Struct({
  attemptID: AttemptID,
  url: Schema.String,
  instructions: Schema.String,
  /** With "code" the user brings a code back; with "auto" the server learns the result by itself. */
  mode: Schema.Literals(["auto", "code"]),
  time,
}).annotate({ identifier: "Integration.Attempt" })
export type Attempt = typeof Attempt.Type

export const AttemptStatus = Schema.Union([
  Schema.Struct({ status: Schema.Literals(["pending", "complete", "expired"]), time }),
  Schema.Struct({ status: Schema.Literal("failed"), message: Schema.String, time }),
]).annotate({ identifier: "Integration.AttemptStatus" })
export type AttemptStatus = typeof AttemptStatus.Type

export const IntegrationUpdated = define({ type: "integration.updated", schema: {} })
