import { Schema } from "effect"
import { define } from "./event.ts"

export const PluginInfo = Schema.Struct({ id: Schema.String }).annotate({ identifier: "Plugin.Info" })

/** An effect plug-in has been loaded in a location. */
export const PluginAdded = define({ type: "plugin.added", schema: PluginInfo.fields })
