import { onCleanup } from "solid-js"
import { useDialog } from "../ui/overlays/dialog-stack.tsx"
import type { ModelsDialogProps } from "../vesk/models/dialog.tsx"

/** The dialog loads at its first use. Only the newest request shows it. */
export const useModelsDialog = () => {
  const dialog = useDialog()
  let run = 0
  onCleanup(() => run++)
  return async (props: ModelsDialogProps, onClose: () => void) => {
    const own = ++run
    const { DialogCorvaneModels } = await import("../vesk/models/dialog.tsx")
    if (own === run) await dialog.show(() => <DialogCorvaneModels {...props} />, onClose, { dimBackground: false })
  }
}
