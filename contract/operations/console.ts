import { Schema } from "effect"
import { EmptyBadRequest } from "../errors.ts"
import { done, text, type Descriptions } from "../operation.ts"

const choice = { accountID: Schema.String, orgID: Schema.String }
const names = { accountEmail: Schema.String, accountUrl: Schema.String, orgName: Schema.String }

export const consoleOperations = {
  "experimental.console.get": {
    answer: Schema.Struct({
      consoleManagedProviders: Schema.Array(Schema.String),
      activeOrgName: text,
      switchableOrgCount: Schema.Int,
    }),
    summary: "Get console state",
  },
  "experimental.console.orgs": {
    answer: Schema.Struct({ orgs: Schema.Array(Schema.Struct({ ...choice, ...names, active: Schema.Boolean })) }),
    summary: "List console organisations",
  },
  "experimental.console.switch": {
    request: choice,
    answer: done,
    errors: [EmptyBadRequest],
    summary: "Switch console organisation",
  },
} satisfies Descriptions
