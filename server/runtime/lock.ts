import { Effect, Semaphore } from "effect"

const waiting = new Map<string, { readonly semaphore: Semaphore.Semaphore; users: number }>()

/** One task of this process at a time for each key. */
export const withLock =
  (key: string) =>
  <A, E, R>(effect: Effect.Effect<A, E, R>): Effect.Effect<A, E, R> =>
    Effect.acquireUseRelease(
      Effect.sync(() => {
        const lock = waiting.get(key) ?? { semaphore: Semaphore.makeUnsafe(1), users: 0 }
        waiting.set(key, lock)
        lock.users++
        return lock
      }),
      ({ semaphore }) => semaphore.withPermits(1)(effect),
      (lock) => Effect.sync(() => --lock.users || waiting.delete(key)),
    )
