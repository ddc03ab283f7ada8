// The ways into the side panel's tabs.
import { batch } from "solid-js"
import { ServerConnection } from "../../client/connection.ts"
import { useLanguage } from "../../i18n/language.tsx"
import { usePlatform } from "../../platform/platform.ts"
import { useOpenFile } from "../../session-layout/open-file.ts"
import { refreshSessionPreview } from "../../state/browser-pages.ts"
import { useFile } from "../../state/file.ts"
import { SESSION_OPEN_FILE_TAB, SESSION_PREVIEW_TAB } from "../../state/session-tabs.ts"
import { useSDK, useServerSDK } from "../../sync/contexts.ts"
import { useDialog } from "../../ui/overlays/dialog-stack.tsx"
import { showToast } from "../../ui/overlays/toast.tsx"
import type { SessionPageState } from "../page-state.ts"
import { DialogWorkspaceText } from "./text-dialog.tsx"

export type PanelActions = ReturnType<typeof createPanelActions>

export const createPanelActions = (page: SessionPageState) => {
  const { workspaceText, preview } = usePlatform()
  const file = useFile()
  const sdk = useSDK()
  const serverSDK = useServerSDK()
  const dialog = useDialog()
  const { t } = useLanguage()
  const { tabs } = page
  let searchField: HTMLInputElement | undefined

  const show = (tab: string, how: "open" | "previewTab" | "setActive") =>
    batch(() => {
      const path = file.pathFromTab(tab)
      if (path) void file.load(path)
      tabs()[how](tab)
      page.openReviewPanel()
    })
  const selectFile = useOpenFile()
  const canEdit = () => workspaceText !== undefined && ServerConnection.builtin(serverSDK().server)

  const editFile = async (path: string) => {
    const { directory } = sdk()
    const session = page.ownership.capture()
    const original = await workspaceText!.read(directory, path).catch(() => null)
    if (!session.current()) return
    if (original === null) return void showToast({ variant: "error", title: t("corvane.files.editUnavailable") })
    const onSave = () => {
      if (!session.current()) return
      void file.load(path, { force: true })
      selectFile(path)
      if (preview) refreshSessionPreview(page.sessionKey(), directory, preview)
    }
    await dialog.show(() => (
      <DialogWorkspaceText directory={directory} file={path} original={original} onSave={onSave} />
    ))
  }

  return {
    activateTab: (tab: string) => show(page.normalizeTab(tab), "setActive"),
    openFileBrowser() {
      show(SESSION_OPEN_FILE_TAB, "open")
      queueMicrotask(() => searchField?.focus())
    },
    setSearchField: (field: HTMLInputElement) => void (searchField = field),
    /** In a tab that the next file takes over. */
    previewFile: (path: string) => show(file.tab(path), "previewTab"),
    selectFile,
    keepTab: (tab: string) => show(page.normalizeTab(tab), "open"),
    openPreview: () => show(SESSION_PREVIEW_TAB, "open"),
    /** Nothing for the files of another computer. */
    editor: () => (canEdit() ? (path: string) => void editFile(path) : undefined),
  }
}
