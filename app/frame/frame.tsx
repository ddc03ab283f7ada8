// The application around every page.
import { onCleanup, onMount, Suspense, type ParentProps } from "solid-js"
import { useLanguage } from "../i18n/language.tsx"
import { onSavingFailed } from "../storage/saving.ts"
import { setV2Toast, showToast, ToastRegion } from "../ui/overlays/toast.tsx"
import { SettingsHost } from "../settings-dialog/host.tsx"
import { DeepLinks } from "../shell/open-links.tsx"
import { WindowCommands } from "../shell/window-commands.tsx"
import { Titlebar } from "./stand-in.tsx"
import "./frame.css"

export const WindowFrame = (props: ParentProps) => {
  const { t } = useLanguage()
  onMount(() => setV2Toast(true))
  onMount(() =>
    onCleanup(
      onSavingFailed(() =>
        showToast({ variant: "error", title: t("toast.saving.failed"), description: t("toast.saving.description") }),
      ),
    ),
  )
  return (
    <div data-component="window-frame">
      <WindowCommands />
      <DeepLinks />
      <SettingsHost />
      <Titlebar />
      <main data-slot="page">
        <Suspense>{props.children}</Suspense>
      </main>
      <ToastRegion v2 />
    </div>
  )
}
