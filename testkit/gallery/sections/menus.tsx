import { createSignal, For, Show } from "solid-js"
import { ButtonV2, IconButton } from "../../../app/ui/controls/button.tsx"
import { SplitButtonV2, SplitButtonV2Action, SplitButtonV2MenuTrigger } from "../../../app/ui/controls/split-button.tsx"
import { FirstIcon, Icon } from "../../../app/ui/icons/icon.tsx"
import { DropdownMenu, MenuV2 } from "../../../app/ui/overlays/menu.tsx"
import { KeybindV2 } from "../../../app/ui/status/keybind.tsx"
import { samples } from "../language.ts"

const say = samples({
  title: ["Меню", "Menus", "Menüs", "القوائم"],
  session: ["Сессия", "Session", "Sitzung", "الجلسة"],
  rename: ["Переименовать", "Rename", "Umbenennen", "إعادة التسمية"],
  share: ["Поделиться", "Share", "Teilen", "مشاركة"],
  copy: ["Скопировать", "Copy", "Kopieren", "نسخ"],
  asLink: ["Ссылкой", "As a link", "Als Link", "كرابط"],
  asText: ["Текстом", "As text", "Als Text", "كنص"],
  layout: ["Раскладка", "Layout", "Anordnung", "التخطيط"],
  one: ["Одной колонкой", "One column", "Eine Spalte", "عمود واحد"],
  two: ["Двумя колонками", "Two columns", "Zwei Spalten", "عمودان"],
  changed: ["Только изменённые", "Changed lines only", "Nur geänderte Zeilen", "الأسطر المعدلة فقط"],
  beta: ["Новое", "New", "Neu", "جديد"],
  delete: ["Удалить сессию", "Delete the session", "Sitzung löschen", "حذف الجلسة"],
  file: ["Файл", "File", "Datei", "ملف"],
  open: ["Открыть папку", "Open the folder", "Ordner öffnen", "فتح المجلد"],
  other: ["Другое приложение", "Another application", "Andere Anwendung", "تطبيق آخر"],
  thirty: ["Тридцать сессий", "Thirty sessions", "Dreißig Sitzungen", "ثلاثون جلسة"],
  long: [
    "Прошедшие показы в афише, которые давно пора убрать из неё совсем",
    "Past shows in the programme that should have left it a long time ago",
    "Vergangene Vorstellungen im Programm, die längst entfernt sein sollten",
    "العروض الماضية في البرنامج التي كان ينبغي حذفها منه منذ وقت طويل جدًا",
  ],
})

export const order = 45
export const title = () => say("title")

export default function Menus() {
  const [columns, setColumns] = createSignal("one")
  const [changed, setChanged] = createSignal(true)
  return (
    <div data-slot="row">
      <MenuV2 gutter={4} placement="bottom-start">
        <MenuV2.Trigger as={ButtonV2} data-test="menu">
          {say("session")}
        </MenuV2.Trigger>
        <MenuV2.Portal>
          <MenuV2.Content>
            <MenuV2.Item shortcut={<KeybindV2 keys={["F2"]} variant="ghost" />}>
              <Icon name="edit" />
              {say("rename")}
            </MenuV2.Item>
            <MenuV2.Item disabled>
              <Icon name="outline-share" />
              {say("share")}
            </MenuV2.Item>
            <MenuV2.Sub gutter={4}>
              <MenuV2.SubTrigger>
                <Icon name="outline-copy" />
                {say("copy")}
              </MenuV2.SubTrigger>
              <MenuV2.Portal>
                <MenuV2.SubContent>
                  <MenuV2.Item>{say("asLink")}</MenuV2.Item>
                  <MenuV2.Item>{say("asText")}</MenuV2.Item>
                </MenuV2.SubContent>
              </MenuV2.Portal>
            </MenuV2.Sub>
            <MenuV2.Separator />
            <MenuV2.Group>
              <MenuV2.GroupLabel>{say("layout")}</MenuV2.GroupLabel>
              <MenuV2.RadioGroup value={columns()} onChange={setColumns}>
                <MenuV2.RadioItem value="one">{say("one")}</MenuV2.RadioItem>
                <MenuV2.RadioItem value="two" badge={say("beta")}>
                  {say("two")}
                </MenuV2.RadioItem>
              </MenuV2.RadioGroup>
            </MenuV2.Group>
            <MenuV2.CheckboxItem checked={changed()} onChange={setChanged} closeOnSelect={false}>
              {say("changed")}
            </MenuV2.CheckboxItem>
            <MenuV2.Separator />
            <MenuV2.Item>{say("long")}</MenuV2.Item>
            <MenuV2.Item data-tone="danger">{say("delete")}</MenuV2.Item>
          </MenuV2.Content>
        </MenuV2.Portal>
      </MenuV2>
      <DropdownMenu gutter={4}>
        <DropdownMenu.Trigger as={IconButton} icon="dot-grid" variant="ghost" aria-label={say("file")} />
        <DropdownMenu.Portal>
          <DropdownMenu.Content>
            <DropdownMenu.Item>
              <DropdownMenu.ItemLabel>
                <FirstIcon name="folder" size="small" />
                {say("open")}
              </DropdownMenu.ItemLabel>
            </DropdownMenu.Item>
            <DropdownMenu.CheckboxItem checked={changed()} onChange={setChanged}>
              <DropdownMenu.ItemLabel>{say("changed")}</DropdownMenu.ItemLabel>
              <DropdownMenu.ItemIndicator>
                <FirstIcon name="check-small" size="small" />
              </DropdownMenu.ItemIndicator>
            </DropdownMenu.CheckboxItem>
          </DropdownMenu.Content>
        </DropdownMenu.Portal>
      </DropdownMenu>
      <SplitButtonV2>
        <SplitButtonV2Action>
          <Icon name="folder" />
          {say("open")}
        </SplitButtonV2Action>
        <MenuV2 gutter={4} placement="bottom-end">
          <MenuV2.Trigger as={SplitButtonV2MenuTrigger} aria-label={say("other")}>
            <Icon name="chevron-down" />
          </MenuV2.Trigger>
          <MenuV2.Portal>
            <MenuV2.Content>
              <For each={["Zed", "VS Code"]}>{(name) => <MenuV2.Item>{name}</MenuV2.Item>}</For>
            </MenuV2.Content>
          </MenuV2.Portal>
        </MenuV2>
      </SplitButtonV2>
      <Many />
    </div>
  )
}

const Many = () => (
  <MenuV2 gutter={4} placement="bottom-start">
    <MenuV2.Trigger as={ButtonV2} variant="ghost" data-test="menu-30">
      {say("thirty")}
    </MenuV2.Trigger>
    <MenuV2.Portal>
      <MenuV2.Content>
        <For each={Array.from({ length: 30 }, (_, index) => index + 1)}>
          {(number) => (
            <MenuV2.Item shortcut={<Show when={number < 10}>{`${number}`}</Show>}>
              <Icon name="speech-bubble" />
              {`${say("session")} ${number}`}
            </MenuV2.Item>
          )}
        </For>
      </MenuV2.Content>
    </MenuV2.Portal>
  </MenuV2>
)
