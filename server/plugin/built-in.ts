import { Context } from "effect"
import { unbound } from "../runtime/node.ts"
import type { PluginFunction } from "./hooks.ts"

/** The plug-ins that come with the server. They stand above the host that loads them, so `build` hands them in. */
export class BuiltInPlugins extends Context.Service<BuiltInPlugins, ReadonlyArray<PluginFunction>>()(
  "@kestrune/BuiltInPlugins",
) {}

export const builtInPluginsNode = unbound(BuiltInPlugins, "global")
