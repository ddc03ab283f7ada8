import { isRecord } from "../../../contract/record.ts"
import type { SessionProgram } from "../../../contract/session.ts"
import type { Language } from "../../i18n/language.tsx"
import { formatServerError, unwrapNamedError } from "../../sync/error-text.ts"
import { showToast } from "../../ui/overlays/toast.tsx"
import { MissingAttachmentError } from "./draft.ts"

/** `programs`: what the agent has left running, which on Windows may keep files from being put back. */
export const failureText = (error: unknown, t: Language["t"], programs: ReadonlyArray<SessionProgram> = []): string => {
  if (error instanceof MissingAttachmentError) return t("prompt.error.attachmentGone", { name: error.filename })
  const inner = unwrapNamedError(error)
  if (isRecord(inner) && inner._tag === "SessionBusyError") return t("prompt.error.busy")
  if (isRecord(inner) && inner._tag === "FileInUseError") {
    const commands = programs.filter(({ ended }) => !ended).map(({ command }) => command)
    const left = commands.length ? [t("prompt.error.leftRunning", { commands: commands.join(", ") })] : []
    return [t("prompt.error.fileInUse", { file: String(inner.file) }), ...left].join(" ")
  }
  return formatServerError(error, t, t("common.requestFailed"))
}

export const showRequestFailure = (error: unknown, t: Language["t"], programs?: ReadonlyArray<SessionProgram>): void =>
  void showToast({ variant: "error", title: t("common.requestFailed"), description: failureText(error, t, programs) })
