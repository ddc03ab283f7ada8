import { Schema } from "effect"
import { Config } from "../config.ts"
import { ConfigInvalidError, ConfigJsonError, UpgradeFailed, UpgradeRefused } from "../errors.ts"
import { GlobalEventSchema } from "../events.ts"
import { done, type Descriptions } from "../operation.ts"

const GlobalHealth = Schema.Struct({ healthy: Schema.Literal(true), version: Schema.String }).annotate({
  identifier: "GlobalHealth",
})

const semanticVersion = /^\d+\.\d+\.\d+(-[0-9A-Za-z-]+(\.[0-9A-Za-z-]+)*)?(\+[0-9A-Za-z-]+(\.[0-9A-Za-z-]+)*)?$/

export const globalOperations = {
  "global.health": { answer: GlobalHealth, summary: "Get health" },
  "global.event": { answer: GlobalEventSchema, media: "events", summary: "Get global events" },
  "global.config.get": {
    answer: Config,
    errors: [ConfigJsonError, ConfigInvalidError],
    summary: "Get global configuration",
  },
  "global.config.update": {
    request: { config: Config },
    answer: Config,
    errors: [ConfigJsonError, ConfigInvalidError],
    summary: "Update global configuration",
  },
  "global.dispose": { answer: done, summary: "Dispose instance" },
  "global.upgrade": {
    request: {
      target: Schema.String.check(Schema.isPattern(semanticVersion, { expected: "a semantic version" })),
    },
    answer: Schema.Union([
      Schema.Struct({ success: Schema.Literal(true), version: Schema.String }),
      Schema.Struct({ success: Schema.Literal(false), error: Schema.String }),
    ]).annotate({ identifier: "GlobalUpgradeResult" }),
    errors: [UpgradeRefused, UpgradeFailed],
    summary: "Upgrade kestrune",
  },
  "v2.health.get": { answer: GlobalHealth, summary: "Get health" },
} as const satisfies Descriptions
