import { isRecord } from "../../../contract/record.ts"
import type { Language, TextKey } from "../../i18n/language.tsx"
import { formatServerError } from "../../sync/error-text.ts"
import { showToast } from "../../ui/overlays/toast.tsx"
import { MissingAttachmentError } from "./draft.ts"

const isUnreachable = (error: unknown) =>
  (error instanceof TypeError && /fetch|network/i.test(error.message)) ||
  (isRecord(error) && error.reason === "Transport")

export const failureText = (error: unknown, t: Language["t"]): string => {
  if (error instanceof MissingAttachmentError) return t("prompt.error.attachmentGone", { name: error.filename })
  return isUnreachable(error) ? t("prompt.error.noAnswer") : formatServerError(error, t, t("common.requestFailed"))
}

export const showRequestFailure = (error: unknown, t: Language["t"], title: TextKey = "common.requestFailed"): void =>
  void showToast({ variant: "error", title: t(title), description: failureText(error, t) })
