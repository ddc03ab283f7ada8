import type { Operation } from "../../contract/routes.ts"
import type { Handlers } from "./handler.ts"
import { globalHandlers } from "./handlers/global.ts"
import { instanceEvents } from "./events.ts"

/** What this server answers. Every other operation of the table gets 501 and its name. */
export const handlers: Handlers = {
  ...globalHandlers,
  "event.subscribe": () => instanceEvents,
}

export const isBuilt = (operation: Operation): boolean => handlers[operation] !== undefined
