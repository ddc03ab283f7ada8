import { createMemo, createSignal, onMount, Show } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { useRequestFailed } from "../../sync/request-failed.ts"
import { writeClipboard } from "../../ui/clipboard.ts"
import { ButtonV2 } from "../../ui/controls/button.tsx"
import { DialogBody, DialogFooter, DialogHeader, DialogTitle, DialogV2 } from "../../ui/overlays/dialog.tsx"
import { showToast } from "../../ui/overlays/toast.tsx"
import { downloadSessionFile, sessionExportFilename, sessionTranscript, type SessionExport } from "./export.ts"

/** Offers the visible conversation for the clipboard or as a file. */
export const DialogCorvaneShare = (props: { load: () => Promise<SessionExport> }) => {
  const { t } = useLanguage()
  const requestFailed = useRequestFailed()
  /** Null when it couldn't be loaded. */
  const [loaded, setLoaded] = createSignal<SessionExport | null>()
  onMount(() => props.load().then(setLoaded, () => setLoaded(null)))

  const transcript = createMemo(() => {
    const roles = { user: t("corvane.dialog.share.user"), assistant: t("corvane.dialog.share.assistant") }
    return loaded() ? sessionTranscript(loaded()!, roles) : ""
  })
  const note = () => {
    if (loaded() === undefined) return "common.loading"
    if (loaded() === null) return "common.requestFailed"
    return transcript() ? "corvane.dialog.share.description" : "corvane.dialog.share.empty"
  }
  const copy = async () => {
    if (await writeClipboard(transcript())) showToast({ variant: "success", title: t("session.share.copy.copied") })
    else requestFailed()
  }
  const save = () => {
    const filename = sessionExportFilename(loaded()!.info).replace(/\.json$/, ".md")
    downloadSessionFile(filename, new Blob([transcript()], { type: "text/markdown;charset=utf-8" }))
    showToast({ variant: "success", title: t("toast.session.export.success.description", { filename }) })
  }

  return (
    <DialogV2>
      <DialogHeader>
        <DialogTitle>{t("corvane.dialog.share")}</DialogTitle>
      </DialogHeader>
      <DialogBody>
        <p role="status">{t(note())}</p>
      </DialogBody>
      <Show when={transcript()}>
        <DialogFooter>
          <ButtonV2 variant="ghost" onClick={() => void copy()}>
            {t("corvane.dialog.share.copy")}
          </ButtonV2>
          <ButtonV2 variant="contrast" onClick={save}>
            {t("corvane.dialog.share.save")}
          </ButtonV2>
        </DialogFooter>
      </Show>
    </DialogV2>
  )
}
