import { createSignal, For, Show } from "solid-js"
import { Button, FirstIconButton } from "../../../app/ui/controls/button.tsx"
import { SplitButton, SplitButtonAction, SplitButtonMenuTrigger } from "../../../app/ui/controls/split-button.tsx"
import { Icon, FirstIcon } from "../../../app/ui/icons/icon.tsx"
import { DropdownMenu, Menu } from "../../../app/ui/overlays/menu.tsx"
import { Keybind } from "../../../app/ui/status/keybind.tsx"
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
      <Menu gutter={4} placement="bottom-start">
        <Menu.Trigger as={Button} data-test="menu">
          {say("session")}
        </Menu.Trigger>
        <Menu.Portal>
          <Menu.Content>
            <Menu.Item shortcut={<Keybind keys={["F2"]} variant="ghost" />}>
              <Icon name="edit" />
              {say("rename")}
            </Menu.Item>
            <Menu.Item disabled>
              <Icon name="outline-share" />
              {say("share")}
            </Menu.Item>
            <Menu.Sub gutter={4}>
              <Menu.SubTrigger>
                <Icon name="outline-copy" />
                {say("copy")}
              </Menu.SubTrigger>
              <Menu.Portal>
                <Menu.SubContent>
                  <Menu.Item>{say("asLink")}</Menu.Item>
                  <Menu.Item>{say("asText")}</Menu.Item>
                </Menu.SubContent>
              </Menu.Portal>
            </Menu.Sub>
            <Menu.Separator />
            <Menu.Group>
              <Menu.GroupLabel>{say("layout")}</Menu.GroupLabel>
              <Menu.RadioGroup value={columns()} onChange={setColumns}>
                <Menu.RadioItem value="one">{say("one")}</Menu.RadioItem>
                <Menu.RadioItem value="two" badge={say("beta")}>
                  {say("two")}
                </Menu.RadioItem>
              </Menu.RadioGroup>
            </Menu.Group>
            <Menu.CheckboxItem checked={changed()} onChange={setChanged} closeOnSelect={false}>
              {say("changed")}
            </Menu.CheckboxItem>
            <Menu.Separator />
            <Menu.Item>{say("long")}</Menu.Item>
            <Menu.Item data-tone="danger">{say("delete")}</Menu.Item>
          </Menu.Content>
        </Menu.Portal>
      </Menu>
      <DropdownMenu gutter={4}>
        <DropdownMenu.Trigger as={FirstIconButton} icon="dot-grid" variant="ghost" aria-label={say("file")} />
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
      <SplitButton>
        <SplitButtonAction>
          <Icon name="folder" />
          {say("open")}
        </SplitButtonAction>
        <Menu gutter={4} placement="bottom-end">
          <Menu.Trigger as={SplitButtonMenuTrigger} aria-label={say("other")}>
            <Icon name="chevron-down" />
          </Menu.Trigger>
          <Menu.Portal>
            <Menu.Content>
              <For each={["Zed", "VS Code"]}>{(name) => <Menu.Item>{name}</Menu.Item>}</For>
            </Menu.Content>
          </Menu.Portal>
        </Menu>
      </SplitButton>
      <Many />
    </div>
  )
}

const Many = () => (
  <Menu gutter={4} placement="bottom-start">
    <Menu.Trigger as={Button} variant="ghost" data-test="menu-30">
      {say("thirty")}
    </Menu.Trigger>
    <Menu.Portal>
      <Menu.Content>
        <For each={Array.from({ length: 30 }, (_, index) => index + 1)}>
          {(number) => (
            <Menu.Item shortcut={<Show when={number < 10}>{`${number}`}</Show>}>
              <Icon name="speech-bubble" />
              {`${say("session")} ${number}`}
            </Menu.Item>
          )}
        </For>
      </Menu.Content>
    </Menu.Portal>
  </Menu>
)
