import { build } from "../../contract/build.ts"
import type { Platform } from "./platform.ts"

/** Empty in a build without one. */
export const browserExtension: string = build.addresses.browserExtension

/** Whether the agent has a way into the user's browser. */
export const offersBrowser = (platform: Platform): boolean =>
  browserExtension !== "" || platform.browserBridge !== undefined
