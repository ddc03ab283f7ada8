// Which model a session of the second generation runs on, and with which credential.
import { Context, Effect, Layer, Schema } from "effect"
import type { ModelReference } from "../../../contract/history-v2.ts"
import type { ModelV2Info } from "../../../contract/model-v2.ts"
import type { ProviderCost } from "../../../contract/model.ts"
import { Integration, integrationNode } from "../../auth/integration/integration.ts"
import { Catalog, catalogNode } from "../../catalog/catalog.ts"
import { isSupported, runnerModel } from "../../llm/native/runner-model.ts"
import { makeLocationNode } from "../../runtime/node.ts"

export class ModelNotSelectedError extends Schema.TaggedError<ModelNotSelectedError>()(
  "SessionRunnerModel.ModelNotSelectedError",
  { sessionID: Schema.String },
) {
  override get message() {
    return `No model is available for session ${this.sessionID}`
  }
}

export class ModelUnavailableError extends Schema.TaggedError<ModelUnavailableError>()(
  "SessionRunnerModel.ModelUnavailableError",
  { providerID: Schema.String, modelID: Schema.String },
) {
  override get message() {
    return `Model unavailable: ${this.providerID}/${this.modelID}`
  }
}

const priceOf = ({ cost }: ModelV2Info): ProviderCost | undefined => {
  const base = cost.find(({ tier }) => !tier)
  return base && { ...base, tiers: cost.flatMap(({ tier, ...price }) => (tier ? [{ ...price, tier }] : [])) }
}

const make = Effect.gen(function* () {
  const catalog = yield* Catalog
  const { connection } = yield* Integration

  const choose = Effect.fnUntraced(function* (sessionID: string, wanted: ModelReference | undefined) {
    const available = yield* catalog.model.available()
    if (wanted) {
      const { providerID, id: modelID } = wanted
      const found = available.find((model) => model.providerID === providerID && model.id === modelID)
      return found ?? (yield* new ModelUnavailableError({ providerID, modelID }))
    }
    const found = [yield* catalog.model.default(), ...available].find((model) => model && isSupported(model))
    return found ?? (yield* new ModelNotSelectedError({ sessionID }))
  })

  return {
    resolve: Effect.fn("SessionRunnerModel.resolve")(function* (session: {
      readonly id: string
      readonly model?: ModelReference | undefined
    }) {
      const info = yield* choose(session.id, session.model)
      const provider = yield* catalog.provider.get(info.providerID)
      const active = yield* connection.active(provider?.integrationID ?? info.providerID)
      const value = active && (yield* connection.resolve(active))
      const credential = value && (value.type === "key" ? { key: value.key } : { key: value.access, bearer: true })
      const variant = session.model?.variant === "default" ? undefined : session.model?.variant
      const reference: ModelReference = { id: info.id, providerID: info.providerID, variant }
      return { model: yield* runnerModel(info, variant, credential), reference, info, cost: priceOf(info) }
    }),
  }
})

export class SessionRunnerModel extends Context.Service<SessionRunnerModel, Effect.Success<typeof make>>()(
  "@kestrune/v2/SessionRunnerModel",
) {}
export type ResolvedModel = Effect.Success<ReturnType<SessionRunnerModel["Service"]["resolve"]>>

export const sessionRunnerModelNode = makeLocationNode({
  service: SessionRunnerModel,
  implementation: Layer.effect(SessionRunnerModel, make),
  dependencies: [catalogNode, integrationNode],
})
