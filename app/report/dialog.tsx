import { For, Show } from "solid-js"
import { createPictureIntake } from "../dialogs/picture-intake.tsx"
import type { ReportPhoto } from "../dialogs/pictures.ts"
import { MAX_PHOTOS } from "../dialogs/settings.ts"
import { useLanguage } from "../i18n/language.tsx"
import { ButtonV2, IconButtonV2 } from "../ui/controls/button.tsx"
import { TextareaV2, TextInputV2 } from "../ui/controls/text-field.tsx"
import { FirstIcon } from "../ui/icons/icon.tsx"
import { useDialog } from "../ui/overlays/dialog-stack.tsx"
import { Dialog } from "../ui/overlays/first-dialog.tsx"
import { createReportForm } from "./form.ts"
import "./dialog.css"

export const DialogReportProblem = () => {
  const { t } = useLanguage()
  const dialog = useDialog()
  const { form, setForm, attachFiles, handlePaste, submit } = createReportForm()
  return (
    <Dialog fit class="corvane-report-dialog" title={t("corvane.report.title")}>
      <form class="corvane-report-form" onSubmit={(event) => void submit(event)} onPaste={handlePaste}>
        <div data-slot="contacts">
          <label>
            {t("corvane.report.email")}
            <TextInputV2
              id="corvane-report-email"
              type="email"
              placeholder="name@example.com"
              value={form.email}
              onInput={(event) => setForm({ email: event.currentTarget.value, emailTouched: true })}
            />
          </label>
          <label>
            {t("corvane.report.telegram")}
            <TextInputV2
              id="corvane-report-tg"
              dir="ltr"
              placeholder="@username"
              value={form.telegram}
              onInput={(event) => setForm("telegram", event.currentTarget.value)}
            />
          </label>
        </div>
        <label>
          {t("corvane.report.message")}
          <TextareaV2
            id="corvane-report-message"
            autofocus
            rows={4}
            placeholder={t("corvane.report.messagePlaceholder")}
            value={form.message}
            onInput={(event) => setForm({ message: event.currentTarget.value, error: "" })}
          />
        </label>
        <Screenshots
          photos={form.photos}
          onAdd={attachFiles}
          onRemove={(gone) => setForm("photos", (photos) => photos.filter(({ id }) => id !== gone))}
        />
        <small>{t("corvane.report.logs")}</small>
        <Show when={form.error}>
          <p class="corvane-report-error" role="alert">
            {form.error}
          </p>
        </Show>
        <footer>
          <ButtonV2 type="button" variant="ghost" disabled={form.sending} onClick={() => dialog.closeSelf()}>
            {t("common.cancel")}
          </ButtonV2>
          <ButtonV2 type="submit" variant="contrast" disabled={form.sending}>
            {t(form.sending ? "corvane.report.sending" : "corvane.report.send")}
          </ButtonV2>
        </footer>
      </form>
    </Dialog>
  )
}

const Screenshots = (props: {
  photos: ReadonlyArray<ReportPhoto>
  onAdd: (files: File[]) => unknown
  onRemove: (id: string) => void
}) => {
  const { t } = useLanguage()
  const intake = createPictureIntake((files) => props.onAdd(files))
  return (
    <fieldset data-dragging={intake.dragging()} {...intake.dropTarget}>
      <legend>{t("corvane.report.screenshots", { count: props.photos.length, max: MAX_PHOTOS })}</legend>
      <intake.Chooser accept="image/png,image/jpeg,image/webp" multiple />
      <Show
        when={props.photos.length}
        fallback={
          <button
            type="button"
            class="corvane-report-dropzone"
            data-dragging={intake.dragging()}
            onClick={intake.choose}
          >
            <FirstIcon name="photo" />
            {t("corvane.report.dropzone")}
          </button>
        }
      >
        <div class="corvane-report-thumbs">
          <For each={props.photos}>
            {(photo) => (
              <div>
                <img src={photo.dataUrl} alt={photo.name} draggable={false} />
                <IconButtonV2
                  type="button"
                  size="small"
                  icon={<FirstIcon name="close-small" size="small" />}
                  aria-label={t("corvane.report.removePhoto")}
                  onClick={() => props.onRemove(photo.id)}
                />
              </div>
            )}
          </For>
          <Show when={props.photos.length < MAX_PHOTOS}>
            <button type="button" aria-label={t("corvane.report.addPhoto")} onClick={intake.choose}>
              <FirstIcon name="plus" />
            </button>
          </Show>
        </div>
      </Show>
    </fieldset>
  )
}
