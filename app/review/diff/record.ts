// The change of one file, as every review takes it. Nothing here loads the diff widget.
import { checksum } from "../../../contract/encode.ts"
import { membersOf } from "../../sync/records.ts"

/** It may carry a patch, both texts, all three or none. */
export interface FileDiff {
  /** Relative to the folder of the review, with forward slashes. */
  readonly file: string
  readonly additions: number
  readonly deletions: number
  readonly patch?: string | undefined
  readonly before?: string | undefined
  readonly after?: string | undefined
  readonly status?: "added" | "deleted" | "modified" | undefined
  readonly preloaded?: unknown
}

export const diff = (value: unknown): value is FileDiff => {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return false
  const { file, additions, deletions, patch, before, after, status } = value as Record<string, unknown>
  return (
    typeof file === "string" &&
    typeof additions === "number" &&
    typeof deletions === "number" &&
    [patch, before, after].every((text) => text === undefined || typeof text === "string") &&
    [undefined, "added", "deleted", "modified"].includes(status as string)
  )
}

/** The valid records of a list, of one record, or of a map. */
export const list = (value: unknown): ReadonlyArray<FileDiff> => membersOf(value, diff)

/** The id of a file's element in the review. */
export const diffId = (path: string): string => `session-review-diff-${checksum(path)}`
