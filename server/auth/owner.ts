import type { Auth as Credential } from "../../contract/auth.ts"
import { subjectOf } from "./pelk/protocol.ts"

/** Whose credential it is: a renewed token is no other one. Empty where it doesn't tell. */
export const ownerOf = (credential: Credential): string =>
  credential.type === "oauth" ? (subjectOf(credential.access) ?? "") : JSON.stringify(credential)
