import { useSearchParams } from "@solidjs/router"
import { untrack, type Accessor } from "solid-js"
import { usePermission } from "../../state/permission.ts"
import { useDraftPrompts } from "../../state/prompt.ts"
import { useSDK } from "../../sync/contexts.ts"

/** "project" leaves it to the directory's own setting. */
export type PermissionMode = "project" | "manual" | "auto"

export const permissionLabel = (mode: PermissionMode) =>
  mode === "project"
    ? "corvane.permissions.inherit"
    : mode === "manual"
      ? "corvane.permissions.quickManual"
      : "corvane.execution.full"

export const usePermissionMode = (sessionID: Accessor<string | undefined>) => {
  const [search] = useSearchParams<{ draftId?: string }>()
  const draftPrompts = useDraftPrompts()
  /** The composer's own, also when the user has gone on to another draft while this one becomes a session. */
  const draft = untrack(() => (search.draftId !== undefined ? draftPrompts(search.draftId) : undefined))
  const permission = usePermission()
  const sdk = useSDK()
  const projectAuto = () => permission.isAutoAcceptingDirectory(sdk().directory)
  const autoAccept = () => {
    const id = sessionID()
    return id ? permission.isAutoAccepting(id, sdk().directory) : projectAuto()
  }
  const mode = (): PermissionMode =>
    sessionID() ? (autoAccept() ? "auto" : "manual") : (draft?.choice.current()?.access ?? "project")

  return {
    control: {
      draft: () => !sessionID(),
      ready: () => permission.ready(),
      projectAuto,
      mode,
      set(mode: PermissionMode) {
        const id = sessionID()
        if (!id) draft?.choice.change({ access: mode === "project" ? undefined : mode })
        else if (mode === "auto") permission.enableAutoAccept(id, sdk().directory, true)
        else if (mode === "manual") permission.disableAutoAccept(id, sdk().directory)
      },
    },
    autoAccept,
    permissionOverride: () => (mode() === "project" ? undefined : mode() === "auto"),
  }
}
export type PermissionControl = ReturnType<typeof usePermissionMode>["control"]
