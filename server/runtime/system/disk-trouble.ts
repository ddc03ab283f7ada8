import { errorMessage } from "../error.ts"

const full = "The disk is full"
const readOnly = "The folder is read-only, or access to it is denied"

const bySystemCode = new Map<unknown, string>([
  ["ENOSPC", full],
  ["EDQUOT", full],
  ["EROFS", readOnly],
  ["EACCES", readOnly],
])
const bySqliteCode = new Map([
  [5, "Another program has locked the database"],
  [8, readOnly],
  [13, full],
])

/** What the user can mend, if the failure or one of its causes is that. The sentence names no path. */
export const diskTrouble = (failure: unknown, depth = 8): string | undefined => {
  if (typeof failure !== "object" || failure === null || depth === 0) return undefined
  const { code, errcode, cause, reason } = failure as Readonly<Record<string, unknown>>
  // SQLite keeps the details in the upper bytes
  const own = typeof errcode === "number" ? bySqliteCode.get(errcode & 0xff) : bySystemCode.get(code)
  return own ?? diskTrouble(cause ?? reason, depth - 1)
}

/** The failure's own words, behind that: the system's begin with a code such as "ENOSPC". */
export const explained = (failure: unknown): string =>
  [diskTrouble(failure), errorMessage(failure)].filter(Boolean).join(": ")
