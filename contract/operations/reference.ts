import { Schema } from "effect"
import { located, type Descriptions } from "../operation.ts"
import { ReferenceEntry } from "../reference.ts"

export const referenceOperations = {
  "v2.reference.list": { answer: located(Schema.Array(ReferenceEntry)) },
} as const satisfies Descriptions
