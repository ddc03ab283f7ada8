import { For } from "solid-js"
import { Button, ButtonV2, IconButton, IconButtonV2 } from "../../../app/ui/controls/button.tsx"
import { Icon } from "../../../app/ui/icons/icon.tsx"
import { KeybindV2 } from "../../../app/ui/status/keybind.tsx"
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
        <For each={variants}>{(variant) => <ButtonV2 variant={variant}>{say(variant)}</ButtonV2>}</For>
      </div>
      <div data-slot="row">
        <For each={variants}>
          {(variant) => (
            <ButtonV2 variant={variant} disabled>
              {say(variant)}
            </ButtonV2>
          )}
        </For>
      </div>
      <For each={sizes}>
        {(size) => (
          <div data-slot="row">
            <ButtonV2 variant="contrast" size={size} icon="plus">
              {say("create")}
            </ButtonV2>
            <ButtonV2 size={size} icon="outline-copy">
              {say("copy")}
            </ButtonV2>
            <ButtonV2 variant="ghost" size={size}>
              {say("ghost")}
            </ButtonV2>
            <IconButtonV2 variant="ghost-muted" size={size} icon={<Icon name="plus" />} aria-label={say("create")} />
            <IconButtonV2 variant="ghost" size={size} icon={<Icon name="monitor" />} aria-label={say("globe")} />
            <IconButtonV2
              variant="ghost-muted"
              size={size}
              state="pressed"
              icon={<Icon name="sidebar-right" />}
              aria-label={say("panel")}
            />
            <IconButtonV2 size={size} icon={<Icon name="outline-copy" />} aria-label={say("copy")} />
            <IconButtonV2 variant="contrast" size={size} icon={<Icon name="arrow-right" />} aria-label={say("send")} />
          </div>
        )}
      </For>
      <For each={sizes}>
        {(size) => (
          <div data-slot="row">
            <Button variant="primary" size={size} icon="plus">
              {say("create")}
            </Button>
            <Button size={size} icon="copy">
              {say("copy")}
            </Button>
            <Button variant="ghost" size={size}>
              {say("ghost")}
            </Button>
            <IconButton variant="ghost" size={size} icon="globe" aria-label={say("globe")} />
            <IconButton size={size} icon="copy" aria-label={say("copy")} />
            <IconButton variant="primary" size={size} icon="arrow-up" aria-label={say("send")} />
          </div>
        )}
      </For>
      <div data-slot="row">
        <ButtonV2>{say("long")}</ButtonV2>
        <ButtonV2 variant="ghost">{say("neutral")}</ButtonV2>
        <KeybindV2 keys={["Ctrl", "Shift", "D"]} />
        <KeybindV2 keys={["⌘", "K"]} variant="ghost" />
      </div>
    </>
  )
}
