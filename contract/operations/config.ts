import { Schema } from "effect"
import { Config, ConfigClaim, DirectoryConfig } from "../config.ts"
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
  "config.trust": {
    request: { trusted: Schema.Boolean, claims: Schema.Array(ConfigClaim) },
    answer: DirectoryConfig,
    success: "What configures the directory now",
    summary: "Trust a project",
    description: "Answer whether what the project's own configuration brings along may act on this computer.",
  },
  "config.providers": {
    answer: Schema.Struct({ providers: Schema.Array(ProviderInfo), default: DefaultModelIDs }),
    success: "List of providers",
    summary: "List config providers",
    description: "Get a list of all configured AI providers and their default models.",
  },
} as const satisfies Descriptions
