import { Schema } from "effect"
import { Config, DirectoryConfig } from "../config.ts"
import { Metadata } from "../message.ts"
import { done, type Descriptions } from "../operation.ts"
import { DefaultModelIDs, ProviderInfo } from "../provider.ts"

export const configOperations = {
  "app.log": {
    request: {
      service: Schema.String.annotate({ description: "Service name for the log entry" }),
      level: Schema.Literals(["debug", "info", "error", "warn"]).annotate({ description: "Log level" }),
      message: Schema.String.annotate({ description: "Log message" }),
      extra: Schema.optional(Metadata).annotate({ description: "Additional metadata for the log entry" }),
    },
    answer: done,
    success: "Log entry written successfully",
    summary: "Write log",
    description: "Write a log entry to the server logs with specified level and metadata.",
  },
  "config.get": {
    answer: DirectoryConfig,
    success: "Get config info",
    summary: "Get configuration",
    description: "Retrieve the current Kestrune configuration settings and preferences.",
  },
  "config.update": {
    request: { config: Config },
    answer: DirectoryConfig,
    success: "Successfully updated config",
    summary: "Update configuration",
    description: "Update Kestrune configuration settings and preferences.",
  },
  "config.providers": {
    answer: Schema.Struct({ providers: Schema.Array(ProviderInfo), default: DefaultModelIDs }),
    success: "List of providers",
    summary: "List config providers",
    description: "Get a list of all configured AI providers and their default models.",
  },
} as const satisfies Descriptions
