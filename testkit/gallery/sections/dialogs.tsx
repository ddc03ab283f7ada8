import { Button, ButtonV2 } from "../../../app/ui/controls/button.tsx"
import { SelectV2 } from "../../../app/ui/controls/select.tsx"
import { TextInputV2 } from "../../../app/ui/controls/text-field.tsx"
import { useDialog } from "../../../app/ui/overlays/dialog-stack.tsx"
import { DialogBody, DialogFooter, DialogHeader, DialogTitleGroup, DialogV2 } from "../../../app/ui/overlays/dialog.tsx"
import { Dialog } from "../../../app/ui/overlays/first-dialog.tsx"
import { samples } from "../language.ts"

const say = samples({
  title: ["Окна", "Dialogs", "Fenster", "النوافذ"],
  open: ["Удалить сессии", "Delete sessions", "Sitzungen löschen", "حذف الجلسات"],
  question: ["Удалить 3 сессии?", "Delete 3 sessions?", "3 Sitzungen löschen?", "حذف 3 جلسات؟"],
  warning: [
    "Переписка исчезнет безвозвратно. Файлы проекта останутся как есть.",
    "The conversation is gone for good. The project's files stay as they are.",
    "Der Verlauf geht endgültig verloren. Die Dateien des Projekts bleiben unverändert.",
    "ستختفي المحادثة نهائيًا. تبقى ملفات المشروع كما هي.",
  ],
  note: ["Заметка", "Note", "Notiz", "ملاحظة"],
  more: ["Что удалится?", "What goes?", "Was wird gelöscht?", "ما الذي سيُحذف؟"],
  list: [
    "Сообщения, вложения и правки, которые ещё не попали в файлы.",
    "Messages, attachments and changes that are in no file yet.",
    "Nachrichten, Anhänge und Änderungen, die noch in keiner Datei stehen.",
    "الرسائل والمرفقات والتغييرات التي لم تُحفظ في أي ملف بعد.",
  ],
  cancel: ["Отмена", "Cancel", "Abbrechen", "إلغاء"],
  delete: ["Удалить", "Delete", "Löschen", "حذف"],
  project: ["Изменить проект", "Edit the project", "Projekt bearbeiten", "تعديل المشروع"],
  projectHint: [
    "Так он называется в боковой панели.",
    "What the sidebar calls it.",
    "So heißt es in der Seitenleiste.",
    "هكذا يظهر في الشريط الجانبي.",
  ],
  shell: ["Оболочка", "Shell", "Shell", "الصدفة"],
  save: ["Сохранить", "Save", "Speichern", "حفظ"],
  light: ["Без затемнения", "Without dimming", "Ohne Abdunkeln", "من دون تعتيم"],
})

export const order = 60
export const title = () => say("title")

const More = () => <Dialog title={say("more")}>{say("list")}</Dialog>

const Question = () => {
  const dialog = useDialog()
  return (
    <Dialog title={say("question")} description={say("warning")}>
      <label data-slot="gallery-note">
        {say("note")}
        <input name="note" />
      </label>
      <div data-slot="gallery-footer">
        <Button variant="ghost" onClick={() => void dialog.push(() => <More />)} data-test="more">
          {say("more")}
        </Button>
        <ButtonV2 variant="ghost" onClick={() => dialog.close()}>
          {say("cancel")}
        </ButtonV2>
        <ButtonV2 variant="danger" onClick={() => dialog.close()}>
          {say("delete")}
        </ButtonV2>
      </div>
    </Dialog>
  )
}

const Project = () => {
  const dialog = useDialog()
  return (
    <DialogV2>
      <DialogHeader>
        <DialogTitleGroup title={say("project")} description={say("projectHint")} />
      </DialogHeader>
      <DialogBody>
        <div data-slot="gallery-note">
          <TextInputV2 name="project" autofocus aria-label={say("project")} />
          <SelectV2 options={["bash", "fish", "zsh"]} current="zsh" aria-label={say("shell")} />
        </div>
      </DialogBody>
      <DialogFooter>
        <ButtonV2 variant="ghost" onClick={() => dialog.close()}>
          {say("cancel")}
        </ButtonV2>
        <ButtonV2 variant="contrast" onClick={() => dialog.close()}>
          {say("save")}
        </ButtonV2>
      </DialogFooter>
    </DialogV2>
  )
}

export default function Dialogs() {
  const dialog = useDialog()
  return (
    <div data-slot="row">
      <ButtonV2 onClick={() => void dialog.show(() => <Question />)} data-test="dialog">
        {say("open")}
      </ButtonV2>
      <ButtonV2 onClick={() => void dialog.show(() => <Project />)} data-test="project-dialog">
        {say("project")}
      </ButtonV2>
      <ButtonV2
        variant="ghost"
        onClick={() => void dialog.show(() => <More />, undefined, { dimBackground: false })}
        data-test="light-dialog"
      >
        {say("light")}
      </ButtonV2>
    </div>
  )
}
