import type { Accessor } from "solid-js"
import { useDialog } from "../../ui/overlays/dialog-stack.tsx"

/** Gives what shows the sign-in to a provider, or their list, in place of every open dialog. Its code loads at the first use. */
export const useConnectProvider = (directory?: Accessor<string | undefined>) => {
  const dialog = useDialog()
  const show = async (providerID: string | undefined) => {
    const { DialogConnectProvider, useProviderConnectController } = await import("./dialog.tsx")
    const controller = useProviderConnectController()
    if (providerID !== undefined) controller.select(providerID)
    await dialog.show(() => <DialogConnectProvider directory={directory} controller={controller} />)
  }
  return (providerID?: string): void => void show(providerID)
}

/** The same for the form of a provider of the user's own. */
export const useEditProvider = () => {
  const dialog = useDialog()
  return async (provider: string): Promise<void> => {
    const { DialogCustomProvider } = await import("./dialog.tsx")
    await dialog.show(() => <DialogCustomProvider provider={provider} onBack={dialog.close} />)
  }
}
