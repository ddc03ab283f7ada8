// The providers and models that a project directory can use.
import type { LanguageModelV4 } from "@ai-sdk/provider"
import { Context, Schema } from "effect"
import type { Effect } from "effect"
import type { ModelRef } from "../../contract/message.ts"
import type { ProviderModel } from "../../contract/model.ts"
import type { ProviderInfo } from "../../contract/provider.ts"
import { unbound } from "../runtime/node.ts"

export class ModelNotFoundError extends Schema.TaggedError<ModelNotFoundError>()("ProviderModelNotFoundError", {
  providerID: Schema.String,
  modelID: Schema.String,
  suggestions: Schema.optional(Schema.Array(Schema.String)),
  reason: Schema.optional(Schema.String),
  cause: Schema.optional(Schema.Defect()),
}) {
  override get message() {
    const hint = this.suggestions?.length ? ` Did you mean: ${this.suggestions.join(", ")}?` : ""
    return this.reason ?? `Model not found: ${this.providerID}/${this.modelID}.${hint}`
  }
}

/** The provider's adapter could not be made. */
export class ProviderInitError extends Schema.TaggedError<ProviderInitError>()("ProviderInitError", {
  providerID: Schema.String,
  cause: Schema.Defect(),
}) {
  override get message() {
    const reason = this.cause instanceof Error ? this.cause.message : String(this.cause)
    return `The provider "${this.providerID}" could not be started: ${reason}`
  }
}

export class NoProvidersError extends Schema.TaggedError<NoProvidersError>()("ProviderNoProvidersError", {}) {
  override get message() {
    return "No provider is connected"
  }
}

export class NoModelsError extends Schema.TaggedError<NoModelsError>()("ProviderNoModelsError", {
  providerID: Schema.String,
  reason: Schema.optional(Schema.String),
}) {
  override get message() {
    return this.reason ?? `The provider "${this.providerID}" has no models`
  }
}

/** Answers for the current instance. The records are the service's own: read them, don't change them. */
export class Provider extends Context.Service<
  Provider,
  {
    readonly list: () => Effect.Effect<Readonly<Record<string, ProviderInfo>>>
    /** After a change of credentials: the next use in any instance starts anew. Running requests keep their model. */
    readonly invalidateCatalog: () => Effect.Effect<void>
    readonly getProvider: (providerID: string) => Effect.Effect<ProviderInfo | undefined>
    readonly getModel: (providerID: string, modelID: string) => Effect.Effect<ProviderModel, ModelNotFoundError>
    readonly getLanguage: (
      model: ProviderModel,
    ) => Effect.Effect<LanguageModelV4, ModelNotFoundError | ProviderInitError>
    /** The first model whose id contains the first fragment that any id contains. */
    readonly closest: (providerID: string, fragments: ReadonlyArray<string>) => Effect.Effect<ModelRef | undefined>
    /** For titles and names; callers go on with the main model when there is none. */
    readonly getSmallModel: (providerID: string) => Effect.Effect<ProviderModel | undefined>
    readonly defaultModel: () => Effect.Effect<ModelRef, NoProvidersError | NoModelsError>
  }
>()("@kestrune/Provider") {}

export const providerNode = unbound(Provider, "global")
