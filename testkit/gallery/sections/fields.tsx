import { createSignal, For } from "solid-js"
import { Field } from "../../../app/ui/controls/field.tsx"
import { FirstSelect, Select } from "../../../app/ui/controls/select.tsx"
import { InlineInput, Textarea, TextField, TextInput } from "../../../app/ui/controls/text-field.tsx"
import { Icon } from "../../../app/ui/icons/icon.tsx"
import { samples } from "../language.ts"

const say = samples({
  title: ["Поля и списки", "Fields and selects", "Felder und Auswahl", "الحقول والقوائم"],
  name: ["Название проекта", "Project name", "Projektname", "اسم المشروع"],
  value: ["Афиша киноклуба", "Film club programme", "Programm des Filmklubs", "برنامج نادي السينما"],
  search: ["Найти модель", "Find a model", "Modell suchen", "ابحث عن نموذج"],
  locked: ["Изменить нельзя", "Can't be changed", "Nicht änderbar", "لا يمكن تغييره"],
  address: ["Адрес сервера", "Server address", "Serveradresse", "عنوان الخادم"],
  port: [
    "Порт бывает от 1 до 65535",
    "A port lies between 1 and 65535",
    "Ein Port liegt zwischen 1 und 65535",
    "المنفذ بين 1 و65535",
  ],
  link: ["Ссылка для телефона", "Link for the phone", "Link für das Telefon", "رابط الهاتف"],
  linkHint: ["Действует 10 минут.", "It works for 10 minutes.", "Er gilt 10 Minuten.", "صالح لمدة 10 دقائق."],
  notes: ["Заметки", "Notes", "Notizen", "ملاحظات"],
  notesValue: [
    "Постеры весят по 4 МБ, а на странице их двенадцать.",
    "The posters weigh 4 MB each, and a page holds twelve.",
    "Die Poster wiegen je 4 MB, und eine Seite hat zwölf.",
    "حجم كل ملصق 4 م.ب، وفي الصفحة اثنا عشر.",
  ],
  language: ["Язык", "Language", "Sprache", "اللغة"],
  choose: ["Не выбрано", "Not chosen", "Nicht gewählt", "غير محدد"],
  long: [
    "Прошедшие показы в афише, которые давно пора убрать из неё совсем",
    "Past shows in the programme that should have left it a long time ago",
    "Vergangene Vorstellungen im Programm, die längst entfernt sein sollten",
    "العروض الماضية في البرنامج التي كان ينبغي حذفها منه منذ وقت طويل جدًا",
  ],
})

const languages = [
  { id: "ru", name: "Русский", group: "Europe" },
  { id: "en", name: "English", group: "Europe" },
  { id: "de", name: "Deutsch", group: "Europe" },
  { id: "ar", name: "العربية", group: "Asia" },
]

export const order = 35
export const title = () => say("title")

export default function Fields() {
  const [chosen, setChosen] = createSignal(languages[0])
  const common = {
    options: languages,
    value: (option: (typeof languages)[number]) => option.id,
    label: (option: (typeof languages)[number]) => option.name,
    onSelect: (option: (typeof languages)[number] | null | undefined) => option && setChosen(option),
  }
  return (
    <>
      <div data-slot="gallery-fields">
        <TextInput placeholder={say("name")} aria-label={say("name")} />
        <TextInput value={say("value")} aria-label={say("name")} showClearButton leadingIcon={<Icon name="folder" />} />
        <TextInput value="afisha.local:80800" aria-label={say("address")} invalid showCopyButton />
        <TextInput
          appearance="large"
          placeholder={say("search")}
          aria-label={say("search")}
          leadingIcon={<Icon name="magnifying-glass" />}
        />
        <TextInput value={say("locked")} aria-label={say("name")} disabled />
        <TextInput value={say("long")} aria-label={say("name")} data-test="long" />
        <Field invalid>
          <Field.Label>{say("address")}</Field.Label>
          <Field.Control>
            <TextInput value="afisha.local:80800" />
          </Field.Control>
          <Field.Suffix>{say("port")}</Field.Suffix>
        </Field>
        <Field>
          <Field.Label>{say("notes")}</Field.Label>
          <Field.Control>
            <Textarea value={say("notesValue")} rows={2} />
          </Field.Control>
        </Field>
        <TextField
          label={say("link")}
          description={say("linkHint")}
          value="https://corvane.local/phone/8f2a"
          copyable
          copyKind="link"
          readOnly
        />
        <TextField label={say("address")} error={say("port")} value="afisha.local:80800" validationState="invalid" />
        <TextField label={say("notes")} multiline value={say("notesValue")} />
        <TextField variant="ghost" label={say("search")} hideLabel placeholder={say("search")} />
      </div>
      <div data-slot="row">
        <For each={["inline", "base", "large"] as const}>
          {(appearance) => (
            <Select {...common} appearance={appearance} current={chosen()} aria-label={say("language")} />
          )}
        </For>
        <Select {...common} placeholder={say("choose")} invalid aria-label={say("language")} />
        <Select {...common} current={chosen()} disabled aria-label={say("language")} />
      </div>
      <div data-slot="row">
        <FirstSelect {...common} current={chosen()} groupBy={(option) => option.group} aria-label={say("language")} />
        <FirstSelect
          {...common}
          current={chosen()}
          variant="ghost"
          triggerVariant="settings"
          aria-label={say("language")}
        />
        <InlineInput value={say("value")} width="20ch" aria-label={say("name")} />
      </div>
    </>
  )
}
