import { ProviderID } from "../../contract/model.ts"
import type { Hooks } from "./hooks.ts"

const builtin = new WeakSet<object>()
export const markBuiltin = <H extends Hooks>(hooks: H): H => {
  builtin.add(hooks)
  return hooks
}

/** Any plug-in may sign in to any provider, but none puts itself between the user and the maker's own service. */
export const maySpeakFor = (providerID: string, hooks: Hooks): boolean =>
  providerID !== ProviderID.pelk || builtin.has(hooks)
