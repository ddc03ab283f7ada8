import { createSignal, For } from "solid-js"
import { FieldV2 } from "../../../app/ui/controls/field.tsx"
import { Select, SelectV2 } from "../../../app/ui/controls/select.tsx"
import { InlineInput, TextareaV2, TextField, TextInputV2 } from "../../../app/ui/controls/text-field.tsx"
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
        <TextInputV2 placeholder={say("name")} aria-label={say("name")} />
        <TextInputV2
          value={say("value")}
          aria-label={say("name")}
          showClearButton
          leadingIcon={<Icon name="folder" />}
        />
        <TextInputV2 value="afisha.local:80800" aria-label={say("address")} invalid showCopyButton />
        <TextInputV2
          appearance="large"
          placeholder={say("search")}
          aria-label={say("search")}
          leadingIcon={<Icon name="magnifying-glass" />}
        />
        <TextInputV2 value={say("locked")} aria-label={say("name")} disabled />
        <TextInputV2 value={say("long")} aria-label={say("name")} data-test="long" />
        <FieldV2 invalid>
          <FieldV2.Label>{say("address")}</FieldV2.Label>
          <FieldV2.Control>
            <TextInputV2 value="afisha.local:80800" />
          </FieldV2.Control>
          <FieldV2.Suffix>{say("port")}</FieldV2.Suffix>
        </FieldV2>
        <FieldV2>
          <FieldV2.Label>{say("notes")}</FieldV2.Label>
          <FieldV2.Control>
            <TextareaV2 value={say("notesValue")} rows={2} />
          </FieldV2.Control>
        </FieldV2>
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
            <SelectV2 {...common} appearance={appearance} current={chosen()} aria-label={say("language")} />
          )}
        </For>
        <SelectV2 {...common} placeholder={say("choose")} invalid aria-label={say("language")} />
        <SelectV2 {...common} current={chosen()} disabled aria-label={say("language")} />
      </div>
      <div data-slot="row">
        <Select {...common} current={chosen()} groupBy={(option) => option.group} aria-label={say("language")} />
        <Select {...common} current={chosen()} variant="ghost" triggerVariant="settings" aria-label={say("language")} />
        <InlineInput value={say("value")} width="20ch" aria-label={say("name")} />
      </div>
    </>
  )
}
