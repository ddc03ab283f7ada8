import { cleanup, fireEvent, screen } from "@solidjs/testing-library"
import { afterEach, expect, test, vi } from "vitest"
import { mountKit } from "../../../testkit/gallery/mount-kit.tsx"
import { LanguageProvider } from "../../i18n/language.tsx"
import { createPlatform, PlatformProvider } from "../../platform/platform.ts"
import { useDialog, type Dialogs } from "../../ui/overlays/dialog-stack.tsx"
import { DialogWorkspaceText } from "./text-dialog.tsx"

afterEach(cleanup)

const open = async () => {
  let dialogs!: Dialogs
  const Opener = () => {
    dialogs = useDialog()
    return null
  }
  mountKit(() => (
    <PlatformProvider value={createPlatform({})}>
      <LanguageProvider locale="en">
        <Opener />
      </LanguageProvider>
    </PlatformProvider>
  ))
  const onClose = vi.fn()
  await dialogs.show(
    () => <DialogWorkspaceText directory="/p" file="a.txt" original="old" onSave={() => {}} />,
    onClose,
  )
  const type = (value: string) => fireEvent.input(screen.getByRole("textbox"), { target: { value } })
  return { onClose, type }
}
const escape = () => fireEvent.keyDown(screen.getByRole("textbox"), { key: "Escape" })

test("typed text outlasts Escape and a press beside the dialog, and goes by the cancel button", async () => {
  const { onClose, type } = await open()
  type("new")
  const overlay = document.querySelector("[data-component=dialog-overlay]")!
  fireEvent.pointerDown(overlay)
  fireEvent.click(overlay)
  escape()
  expect(onClose).not.toHaveBeenCalled()

  const cancel = screen.getByRole("button", { name: "Cancel" })
  expect(document.activeElement).toBe(cancel)
  fireEvent.click(cancel)
  expect(onClose).toHaveBeenCalledOnce()
})

test("with nothing to lose Escape closes the dialog", async () => {
  const { onClose, type } = await open()
  type("new")
  type("old")
  escape()
  expect(onClose).toHaveBeenCalledOnce()
})
