// The folders in whose queues something waits, as all windows know them.
import { createSignal } from "solid-js"
import { createStore } from "solid-js/store"
import type { ServerKey } from "../../client/connection.ts"
import { Persist } from "../../storage/keys.ts"
import { persisted } from "../../storage/persisted.ts"

interface WaitingPlace {
  readonly server: ServerKey
  readonly directory: string
}
export const placeKey = ({ server, directory }: WaitingPlace): string => JSON.stringify([server, directory])
export const placeOf = (key: string): WaitingPlace => {
  const [server, directory] = JSON.parse(key) as [ServerKey, string]
  return { server, directory }
}

export const useWaitingPlaces = () => {
  const [record, setRecord] = persisted(
    { ...Persist.global("followup-places"), live: true },
    createStore<{ keys: string[] }>({ keys: [] }),
  )
  return {
    keys: (): ReadonlyArray<string> => record.keys,
    mark(key: string, waits: boolean) {
      if (record.keys.includes(key) !== waits)
        setRecord("keys", (keys) => (waits ? [...keys, key] : keys.filter((other) => other !== key)))
    },
  }
}

/** The folder whose page this window shows: the page itself looks after its queues. */
export const [shownPlace, setShownPlace] = createSignal<string>()
