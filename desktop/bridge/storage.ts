import { mergeStored } from "../../contract/merge.ts"
import type { BridgeCalls } from "../../contract/bridge.ts"
import type { Application } from "../main/application.ts"
import type { Handlers } from "./register.ts"

/** What pages keep: their own stores, and drafts. */
export const storageCalls = ({ settingsStore, drafts }: Application) => {
  const open = (name: string) => {
    if (!/^[\w.-]+\.dat$/.test(name)) throw new Error(`This is no store of a page: ${name}`)
    return settingsStore(name)
  }
  const text = (value: unknown) => (typeof value === "string" ? value : null)
  return {
    storeGet: async (_, name, key) => text(await open(name).get(key)),
    // in one step, whatever other windows write: a page that is closing can't wait for an answer and write again
    storeSet: (_, name, key, value, base) =>
      open(name).update(key, (stored) => mergeStored(text(stored), base, String(value))),
    storeDelete: (_, name, key) => open(name).delete(key),
    storeClear: (_, name) => open(name).clear(),
    storeKeys: (_, name) => open(name).keys(),
    storeLength: async (_, name) => (await open(name).keys()).length,
    draftGet: (_, key) => drafts.get(key),
    draftSet: (_, key, value, base) => drafts.set(key, mergeStored(drafts.get(key), base, String(value))),
    draftDelete: (_, key) => drafts.set(key, null),
    draftBlobPut: (_, bytes) => drafts.putBlob(bytes),
    draftBlobGet: (_, id) => drafts.getBlob(id) as Uint8Array<ArrayBuffer> | null,
  } satisfies Partial<Handlers<keyof BridgeCalls>>
}
