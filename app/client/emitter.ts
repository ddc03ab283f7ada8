import type { PageEvent } from "./event.ts"

type Listener = (event: { readonly name: string; readonly details: PageEvent }) => void

/** Events by name. `on` and `listen` give the function that stops listening. */
export const createEmitter = () => {
  const named = new Map<string, Set<(event: PageEvent) => void>>()
  const all = new Set<Listener>()
  const add = <Handler>(handlers: Set<Handler>, handler: Handler) => {
    handlers.add(handler)
    return () => void handlers.delete(handler)
  }
  const call = <Event>(handlers: Iterable<(event: Event) => void>, event: Event) => {
    for (const handler of handlers)
      try {
        handler(event)
      } catch (error) {
        // the other listeners, and the events behind this one, still get theirs
        console.error("[global-sdk] event listener failed", error)
      }
  }
  return {
    on(name: string, handler: (event: PageEvent) => void) {
      if (!named.has(name)) named.set(name, new Set())
      return add(named.get(name)!, handler)
    },
    listen: (handler: Listener) => add(all, handler),
    emit(name: string, details: PageEvent) {
      call(named.get(name) ?? [], details)
      call(all, { name, details })
    },
  }
}
