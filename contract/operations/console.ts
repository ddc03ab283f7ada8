import { Schema } from "effect"
import { type Descriptions, done, text } from "../operation.ts"

const choice = { accountID: Schema.String, orgID: Schema.String }
const names = { accountEmail: Schema.String, accountUrl: Schema.String, orgName: Schema.String }

export const consoleOperations = {
  "experimental.console.get": {
    answer: Schema.Struct({
      consoleManagedProviders: Schema.Array(Schema.String),
      activeOrgName: text,
      switchableOrgCount: Schema.Int,
    }),
  },
  "experimental.console.orgs": {
    answer: Schema.Struct({ orgs: Schema.Array(Schema.Struct({ ...choice, ...names, active: Schema.Boolean })) }),
  },
  "experimental.console.switch": { request: choice, answer: done },
} satisfies Descriptions
