// The providers, models and sign-in methods that the configuration names.
import { Effect } from "effect"
import { Family, VariantID } from "../../contract/model-v2.ts"
import type { ModelV2Info } from "../../contract/model-v2.ts"
import { latestConfigValue } from "../runtime/config/config-v2.ts"
import type { ConfigEntry } from "../runtime/config/config-v2.ts"
import { selectionOf } from "../runtime/config/document-v2.ts"
import type { ModelV2, ProviderV2 } from "../runtime/config/document-v2.ts"
import { present } from "../runtime/config/provider-options.ts"
import type { CatalogDraft, ModelRecord } from "./catalog.ts"
import type { CatalogPlugin } from "./plugin.ts"

export const configuredProviders = (entries: ReadonlyArray<ConfigEntry>) =>
  entries.flatMap((entry) => Object.entries((entry.type === "document" && entry.info.providers) || {}))

export const configProviderPlugin = (entries: ReadonlyArray<ConfigEntry>): CatalogPlugin => ({
  id: "config-provider",
  effect: Effect.fnUntraced(function* ({ catalog, integration }) {
    const providers = configuredProviders(entries)
    yield* integration.transform((draft) => {
      for (const [integrationID, { name, env }] of providers) {
        if (!draft.get(integrationID) && !providers.some(([id, other]) => id === integrationID && other.env)) continue
        draft.update(integrationID, (record) => (record.name = name ?? record.name))
        if (env) draft.method.update({ integrationID, method: { type: "env", names: env } })
      }
    })
    yield* catalog.transform((draft) => {
      const choice = latestConfigValue(entries, "model")
      if (choice) draft.model.default.set(selectionOf(choice).providerID, selectionOf(choice).model)
      for (const [id, provider] of providers) {
        configureProvider(draft, id, provider)
        draft.provider.get(id)!.configured = true
      }
    })
  }),
})

export const configureProvider = (draft: CatalogDraft, id: string, { name, api, request, models = {} }: ProviderV2) => {
  draft.provider.update(id, (record) => {
    Object.assign(record, present({ name, api: structuredClone(api) }))
    mergeRequest(record.request, request)
  })
  for (const [modelID, model] of Object.entries(models))
    draft.model.update(id, modelID, (record) => configure(record, model))
}

const mergeRequest = (target: { readonly headers: object; readonly body: object }, given: ModelV2["request"]) => {
  Object.assign(target.headers, given?.headers)
  Object.assign(target.body, structuredClone(given?.body))
}

const configure = (
  record: ModelRecord,
  { family, name, reasoning, api, capabilities, request, variants = [], cost, disabled, limit }: ModelV2,
) => {
  Object.assign(record, present({ name, reasoning, capabilities: structuredClone(capabilities) }))
  if (family !== undefined) record.family = Family.make(family)
  if (disabled !== undefined) record.enabled = !disabled
  record.api = { ...record.api, ...present(api ?? {}) } as ModelV2Info["api"]
  record.limit = { ...record.limit, ...present(limit ?? {}) }
  mergeRequest(record.request, request)
  record.request.variant = request?.variant ?? record.request.variant
  for (const given of variants) {
    if (!record.variants.some(({ id }) => id === given.id))
      record.variants = [...record.variants, { id: VariantID.make(given.id), headers: {}, body: {} }]
    mergeRequest(
      record.variants.find(({ id }) => id === given.id)!,
      given,
    )
  }
  if (cost)
    record.cost = [cost]
      .flat()
      .map(({ cache, ...price }) => ({ ...price, cache: { read: cache?.read ?? 0, write: cache?.write ?? 0 } }))
}
