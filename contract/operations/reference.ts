import { Schema } from "effect"
import { located, type Descriptions } from "../operation.ts"
import { ReferenceEntry } from "../reference.ts"

export const referenceOperations = {
  "v2.reference.list": { answer: located(Schema.Array(ReferenceEntry)), summary: "List references" },
} as const satisfies Descriptions
