import { Context } from "effect"
import type { Effect } from "effect"
import type { Config as Document, PluginSpec } from "../../contract/config.ts"
import type { ConfigError } from "./errors.ts"
import type { ConfigDocument } from "./merge.ts"

export interface PluginOrigin {
  /** A relative path has become an address of a file. */
  readonly spec: PluginSpec
  /** The document or the plug-in file that names it. */
  readonly source: string
}
export interface ConfigInfo extends ConfigDocument {
  readonly plugin_origins: ReadonlyArray<PluginOrigin>
}

export class Config extends Context.Service<
  Config,
  {
    /** Everything that configures the current instance, as one document. */
    readonly get: () => Effect.Effect<ConfigInfo, ConfigError>
    /** What is configured for all projects. */
    readonly getGlobal: () => Effect.Effect<ConfigDocument, ConfigError>
    /** Changes single settings of the global file; the rest of its text stays as the user wrote it. */
    readonly updateGlobal: (
      patch: Document,
    ) => Effect.Effect<{ readonly changed: boolean; readonly info: ConfigDocument }, ConfigError>
    /** The same for the file nearest to the current instance's directory; one is made when there is none. */
    readonly update: (patch: Document) => Effect.Effect<{ readonly changed: boolean }, ConfigError>
    /** Waits for the packages that the configuration directories ask for. */
    readonly waitForDependencies: () => Effect.Effect<void>
    /** What the account's organisation configures. */
    readonly getConsoleState: () => Effect.Effect<{
      readonly consoleManagedProviders: ReadonlyArray<string>
      readonly activeOrgName?: string
    }>
  }
>()("@kestrune/Config") {}
