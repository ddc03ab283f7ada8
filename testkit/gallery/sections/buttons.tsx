import { For } from "solid-js"
import { FirstButton, Button, FirstIconButton, IconButton } from "../../../app/ui/controls/button.tsx"
import { Icon } from "../../../app/ui/icons/icon.tsx"
import { Keybind } from "../../../app/ui/status/keybind.tsx"
import { samples } from "../language.ts"

const say = samples({
  title: ["Кнопки", "Buttons", "Schaltflächen", "الأزرار"],
  contrast: ["Разрешить", "Allow", "Zulassen", "السماح"],
  neutral: ["Сохранить", "Save", "Speichern", "حفظ"],
  outline: ["Показать", "Show", "Anzeigen", "عرض"],
  ghost: ["Отмена", "Cancel", "Abbrechen", "إلغاء"],
  "ghost-muted": ["Подробнее", "Details", "Einzelheiten", "التفاصيل"],
  danger: ["Удалить", "Delete", "Löschen", "حذف"],
  warning: ["Нужен вход", "Sign-in needed", "Anmeldung nötig", "يلزم تسجيل الدخول"],
  loading: ["Проверяем…", "Checking…", "Wird geprüft …", "جارٍ التحقق…"],
  create: ["Создать", "Create", "Erstellen", "إنشاء"],
  globe: ["Открыть в браузере", "Open in the browser", "Im Browser öffnen", "فتح في المتصفح"],
  panel: ["Боковая панель", "Side panel", "Seitenleiste", "اللوحة الجانبية"],
  copy: ["Скопировать", "Copy", "Kopieren", "نسخ"],
  send: ["Отправить", "Send", "Senden", "إرسال"],
  long: [
    "Разрешить и больше не спрашивать в этом проекте",
    "Allow and don't ask again in this project",
    "Zulassen und in diesem Projekt nicht mehr nachfragen",
    "السماح وعدم السؤال مرة أخرى في هذا المشروع",
  ],
})

const variants = ["contrast", "neutral", "outline", "ghost", "ghost-muted", "danger", "warning", "loading"] as const
const sizes = ["small", "normal", "large"] as const

export const order = 20
export const title = () => say("title")

export default function Buttons() {
  return (
    <>
      <div data-slot="row">
        <For each={variants}>{(variant) => <Button variant={variant}>{say(variant)}</Button>}</For>
      </div>
      <div data-slot="row">
        <For each={variants}>
          {(variant) => (
            <Button variant={variant} disabled>
              {say(variant)}
            </Button>
          )}
        </For>
      </div>
      <For each={sizes}>
        {(size) => (
          <div data-slot="row">
            <Button variant="contrast" size={size} icon="plus">
              {say("create")}
            </Button>
            <Button size={size} icon="outline-copy">
              {say("copy")}
            </Button>
            <Button variant="ghost" size={size}>
              {say("ghost")}
            </Button>
            <IconButton variant="ghost-muted" size={size} icon={<Icon name="plus" />} aria-label={say("create")} />
            <IconButton variant="ghost" size={size} icon={<Icon name="monitor" />} aria-label={say("globe")} />
            <IconButton
              variant="ghost-muted"
              size={size}
              state="pressed"
              icon={<Icon name="sidebar-right" />}
              aria-label={say("panel")}
            />
            <IconButton size={size} icon={<Icon name="outline-copy" />} aria-label={say("copy")} />
            <IconButton variant="contrast" size={size} icon={<Icon name="arrow-right" />} aria-label={say("send")} />
          </div>
        )}
      </For>
      <For each={sizes}>
        {(size) => (
          <div data-slot="row">
            <FirstButton variant="primary" size={size} icon="plus">
              {say("create")}
            </FirstButton>
            <FirstButton size={size} icon="copy">
              {say("copy")}
            </FirstButton>
            <FirstButton variant="ghost" size={size}>
              {say("ghost")}
            </FirstButton>
            <FirstIconButton variant="ghost" size={size} icon="globe" aria-label={say("globe")} />
            <FirstIconButton size={size} icon="copy" aria-label={say("copy")} />
            <FirstIconButton variant="primary" size={size} icon="arrow-up" aria-label={say("send")} />
          </div>
        )}
      </For>
      <div data-slot="row">
        <Button>{say("long")}</Button>
        <Button variant="ghost">{say("neutral")}</Button>
        <Keybind keys={["Ctrl", "Shift", "D"]} />
        <Keybind keys={["⌘", "K"]} variant="ghost" />
      </div>
    </>
  )
}
