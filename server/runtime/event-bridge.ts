import { Context } from "effect"
import type { Event } from "./event.ts"
import { unbound } from "./node.ts"

/** The event service for code inside an instance: `publish` adds the current instance's location. */
export class EventV2Bridge extends Context.Service<EventV2Bridge, Event["Service"]>()("@kestrune/EventV2Bridge") {}

export const eventBridgeNode = unbound(EventV2Bridge, "global")
