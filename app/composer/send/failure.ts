import { isRecord } from "../../../contract/record.ts"
import type { Language } from "../../i18n/language.tsx"
import { formatServerError } from "../../sync/error-text.ts"

/** An attachment whose stored bytes are gone. */
export class MissingAttachmentError extends Error {
  readonly filename: string
  constructor(filename: string, cause?: unknown) {
    super(`The attachment ${filename} can't be read`, { cause })
    this.filename = filename
  }
}

/** The status of the server's error answer. Without one, nobody knows whether the request has arrived. */
export const statusOf = (error: unknown): number | undefined =>
  error instanceof Error && isRecord(error.cause) && typeof error.cause.status === "number"
    ? error.cause.status
    : undefined

const isUnreachable = (error: unknown) =>
  (error instanceof TypeError && /fetch|network/i.test(error.message)) ||
  (isRecord(error) && error.reason === "Transport")

export const failureText = (error: unknown, t: Language["t"]): string => {
  if (error instanceof MissingAttachmentError) return t("prompt.error.attachmentGone", { name: error.filename })
  return isUnreachable(error) ? t("prompt.error.noAnswer") : formatServerError(error, t, t("common.requestFailed"))
}
