import { createMemo, createSignal, Show, untrack } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { usePlatform } from "../../platform/platform.ts"
import { normalizeKey } from "../../settings/keybind.ts"
import { ButtonV2 } from "../../ui/controls/button.tsx"
import { Checkbox } from "../../ui/controls/checkbox.tsx"
import { TextareaV2 } from "../../ui/controls/text-field.tsx"
import { useDialog } from "../../ui/overlays/dialog-stack.tsx"
import { DialogBody, DialogFooter, DialogHeader, DialogTitleGroup, DialogV2 } from "../../ui/overlays/dialog-v2.tsx"
import { useOpenThing } from "../../ui/overlays/layers.ts"
import "./text-dialog.css"

/** A field knows line feeds only. `restore` gives an edited text the file's mark and line ends back. */
const editable = (original: string) => {
  const mark = original.startsWith("\uFEFF") ? "\uFEFF" : ""
  const isCrlf = original.includes("\r\n") && !/(?<!\r)\n/.test(original)
  return {
    initial: original.slice(mark.length).replace(/\r\n?/g, "\n"),
    restore: (text: string) => mark + (isCrlf ? text.replaceAll("\n", "\r\n") : text),
  }
}

/** The shell saves only while the file is as it was read. After a failure the typed text stays. */
export const DialogWorkspaceText = (props: { directory: string; file: string; original: string; onSave(): void }) => {
  const { workspaceText } = usePlatform()
  const dialog = useDialog()
  const { t } = useLanguage()
  const { initial, restore } = untrack(() => editable(props.original))
  const [text, setText] = createSignal(initial)
  const [pending, setPending] = createSignal(false)
  const [error, setError] = createSignal("")
  const [wrap, setWrap] = createSignal(true)
  const isChanged = createMemo(() => text() !== initial)
  const canSave = () => !pending() && isChanged()
  let cancel!: HTMLButtonElement
  // typed text goes only by a button: Escape leads to that, and a press beside the dialog does nothing
  useOpenThing(isChanged, () => cancel.focus())

  const save = async () => {
    if (!workspaceText || !canSave()) return
    setPending(true)
    setError("")
    const answer = await workspaceText
      .save(props.directory, props.file, props.original, restore(text()))
      .catch(() => "unavailable")
    setPending(false)
    if (answer !== "saved")
      return setError(t(answer === "conflict" ? "corvane.files.editConflict" : "corvane.files.editUnavailable"))
    props.onSave()
    dialog.closeSelf()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (!(event.ctrlKey || event.metaKey) || normalizeKey(event) !== "s") return
    event.preventDefault()
    void save()
  }

  return (
    <DialogV2 size="x-large" class="workspace-text">
      <DialogHeader>
        <DialogTitleGroup title={t("corvane.files.edit")} description={<bdi translate="no">{props.file}</bdi>} />
      </DialogHeader>
      <DialogBody>
        <TextareaV2
          autofocus
          dir="ltr"
          spellcheck={false}
          wrap={wrap() ? "soft" : "off"}
          aria-label={t("corvane.files.editText")}
          value={text()}
          onInput={(event) => setText(event.currentTarget.value)}
          onKeyDown={onKeyDown}
        />
        <Show when={error()}>
          <p role="alert">{error()}</p>
        </Show>
      </DialogBody>
      <DialogFooter>
        <Checkbox checked={wrap()} onChange={setWrap}>
          {t("corvane.files.wordWrap")}
        </Checkbox>
        <ButtonV2 ref={cancel} variant="ghost" disabled={pending()} onClick={() => dialog.close()}>
          {t("common.cancel")}
        </ButtonV2>
        <ButtonV2 variant="contrast" disabled={!canSave()} onClick={() => void save()}>
          {t("common.save")}
        </ButtonV2>
      </DialogFooter>
    </DialogV2>
  )
}
