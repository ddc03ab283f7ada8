// Plain pieces in place of those that aren't built yet.
import { onMount } from "solid-js"
import type { Session } from "../../contract/session.ts"
import type { ServerConnection } from "../client/connection.ts"
import type { ServerHealth } from "../client/health.ts"
import { useLanguage } from "../i18n/language.tsx"
import { IconButtonV2 } from "../ui/controls/button.tsx"
import { Icon } from "../ui/icons/icon.tsx"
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

// Stand-in until H7
export const DialogServerV2 = (_props: { mode: "edit"; server: ServerConnection }) => <DialogNotBuilt />

// Stand-in until H7
export const useServerManagementController = (_options: { navigateOnAdd: boolean }) => {
  const notBuilt = useNotBuilt()
  return {
    canDefault: () => false,
    defaultKey: (): string | undefined => undefined,
    setDefault: (_key: string | null) => notBuilt(),
    handleRemove: (_key: string) => notBuilt(),
  }
}

// Stand-in until H7
export const ServerHealthIndicator = (props: { health: ServerHealth | undefined }) => {
  const colour = () =>
    props.health ? (props.health.healthy ? "var(--state-success)" : "var(--state-danger)") : "var(--line-strong)"
  return <span style={{ flex: "none", width: "6px", height: "6px", "border-radius": "50%", background: colour() }} />
}

// Stand-in until H7
export const ServerRowMenuView = (_props: {
  server: ServerConnection
  canDefault: boolean
  isDefault: boolean
  open: boolean
  onOpenChange: (open: boolean) => void
  onEdit: (server: Extract<ServerConnection, { type: "http" }>) => void
  onSetDefault: () => void
  onRemoveDefault: () => void
  onRemove: () => void
}) => {
  const { t } = useLanguage()
  const notBuilt = useNotBuilt()
  return (
    <IconButtonV2
      variant="ghost-muted"
      size="small"
      aria-label={t("common.moreOptions")}
      icon={<Icon name="outline-dots" />}
      onClick={notBuilt}
    />
  )
}
