import { isRecord } from "../../../contract/record.ts"
import type { Language, TextKey } from "../../i18n/language.tsx"
import { formatServerError, unwrapNamedError } from "../../sync/error-text.ts"
import { showToast } from "../../ui/overlays/toast.tsx"
import { MissingAttachmentError } from "./draft.ts"

export const failureText = (error: unknown, t: Language["t"]): string => {
  if (error instanceof MissingAttachmentError) return t("prompt.error.attachmentGone", { name: error.filename })
  const inner = unwrapNamedError(error)
  if (isRecord(inner) && inner._tag === "SessionBusyError") return t("prompt.error.busy")
  if (isRecord(inner) && inner._tag === "FileInUseError")
    return t("prompt.error.fileInUse", { file: String(inner.file) })
  return formatServerError(error, t, t("common.requestFailed"))
}

export const showRequestFailure = (error: unknown, t: Language["t"], title: TextKey = "common.requestFailed"): void =>
  void showToast({ variant: "error", title: t(title), description: failureText(error, t) })
