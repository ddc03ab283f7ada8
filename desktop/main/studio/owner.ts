// For whom the studio is open. It was opened with the account of the agent's own server, which knows who is signed in: when
// that is somebody else, the studio forgets the one before, however her sign-in has ended.
import type { StudioOwner } from "../../../contract/studio.ts"
import { settings } from "../../settings.ts"
import type { Application } from "../running.ts"
import { record, text } from "./fields.ts"

const key = "studioOwner"

export const createStudioOwner = (
  { serverAccess, settingsStore }: Pick<Application, "serverAccess" | "settingsStore">,
  /** Forgets the studio's login. */
  forget: () => Promise<void>,
) => {
  const store = settingsStore()
  /** Nothing while nobody is signed in, and while the server doesn't tell. */
  const signedIn = async (): Promise<string | undefined> => {
    const { url, username, password } = await serverAccess
    const answer = await fetch(`${url}/global/corvane/owner`, {
      headers: { authorization: `Basic ${btoa(`${username}:${password}`)}` },
      signal: AbortSignal.timeout(settings.serverAnswer),
    })
    return text(record(await answer.json()).owner) || undefined
  }
  /** Empty where it was opened while nobody was signed in: the next one who signs in has done it. */
  const openedFor = async () => (await store.get(key)) as string | undefined

  const look = async (): Promise<StudioOwner> => {
    const now = await signedIn().catch(() => undefined)
    const before = await openedFor()
    if (now && before && now !== before) {
      await forget()
      await store.delete(key)
    } else if (now && before === "") await store.set(key, now)
    return { owner: now ?? (before || null), isOpen: await store.has(key) }
  }
  let last: Promise<unknown> = Promise.resolve()
  /** One after the other: what two windows ask at once is cleared once. */
  const inTurn = <Value>(work: () => Promise<Value>): Promise<Value> => {
    const own = last.then(work, work)
    last = own
    return own
  }

  return {
    look: () => inTurn(look),
    /** It has answered somebody who was asked for by `look`. */
    opened: (owner: string | null) => inTurn(async () => (await store.has(key)) || store.set(key, owner ?? "")),
    signOut: () =>
      inTurn(async () => {
        await forget()
        await store.delete(key)
      }),
  }
}
