// Plain pieces in place of those that aren't built yet.
import { onMount } from "solid-js"
import type { Session } from "../../contract/session.ts"
import type { ServerConnection } from "../client/connection.ts"
import { useLanguage } from "../i18n/language.tsx"
import { useDialog } from "../ui/overlays/dialog-stack.tsx"
import { showToast } from "../ui/overlays/toast.tsx"

export const useNotBuilt = () => {
  const { t } = useLanguage()
  return (): void => void showToast({ title: t("common.notBuilt") })
}

export const DialogNotBuilt = () => {
  const dialog = useDialog()
  onMount(useNotBuilt())
  onMount(() => queueMicrotask(dialog.closeSelf))
  return null
}

// Stand-in until H6
export const DialogSelectDirectoryV2 = (_props: {
  server: ServerConnection
  title: string
  multiple?: boolean
  onSelect: (picked: string | string[] | null) => void
}) => <DialogNotBuilt />

// Stand-in until H6
export interface PaletteEntry {
  readonly id: string
  readonly server?: string | undefined
  readonly sessionID?: string | undefined
  readonly directory?: string | undefined
  readonly session?: Session | undefined
  readonly project?: { readonly worktree: string } | undefined
}

// Stand-in until H6
export const DialogHomeCommandPaletteV2 = (_props: {
  server: ServerConnection
  sessionsOnly: boolean
  onSelectSession: (entry: PaletteEntry) => void
  onDeleteSessions: ((entries: ReadonlyArray<PaletteEntry>) => Promise<string[]>) | undefined
}) => <DialogNotBuilt />

// Stand-in until H6
export const DialogSelectFile = () => <DialogNotBuilt />
