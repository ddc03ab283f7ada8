import { createSignal, For } from "solid-js"
import { Checkbox } from "../../../app/ui/controls/checkbox.tsx"
import { RadioGroup } from "../../../app/ui/controls/radio-group.tsx"
import { SegmentedControlItemV2, SegmentedControlV2 } from "../../../app/ui/controls/segmented-control.tsx"
import { Switch } from "../../../app/ui/controls/switch.tsx"
import { Icon } from "../../../app/ui/icons/icon.tsx"
import { ProjectAvatar } from "../../../app/ui/icons/project-avatar.tsx"
import { SessionProgressIndicatorV2 } from "../../../app/ui/status/progress-indicator.tsx"
import { LoaderV2, ProgressCircle, ProgressCircleV2 } from "../../../app/ui/status/progress.tsx"
import { Spinner } from "../../../app/ui/status/spinner.tsx"
import { Tag } from "../../../app/ui/status/tag.tsx"
import { samples } from "../language.ts"

const say = samples({
  title: ["Выбор и метки", "Choices and marks", "Auswahl und Marken", "الاختيار والعلامات"],
  notify: ["Работа закончена", "Work is done", "Arbeit fertig", "انتهى العمل"],
  notifyHint: [
    "Сообщать, когда агент ответил, а окно свёрнуто.",
    "Tell me when the agent has answered and the window is hidden.",
    "Melden, wenn der Agent geantwortet hat und das Fenster verborgen ist.",
    "إعلامي حين يجيب الوكيل والنافذة مخفية.",
  ],
  all: ["Все файлы", "All files", "Alle Dateien", "كل الملفات"],
  light: ["Светлая", "Light", "Hell", "فاتح"],
  dark: ["Тёмная", "Dark", "Dunkel", "داكن"],
  system: ["Как в системе", "As the system", "Wie das System", "مثل النظام"],
  layout: ["Раскладка", "Layout", "Anordnung", "التخطيط"],
  split: ["Две колонки", "Two columns", "Zwei Spalten", "عمودان"],
  unified: ["Одна колонка", "One column", "Eine Spalte", "عمود واحد"],
  neutral: ["Черновик", "Draft", "Entwurf", "مسودة"],
  success: ["Пройдено", "Passed", "Bestanden", "ناجح"],
  warning: ["Нужен вход", "Sign-in needed", "Anmeldung nötig", "يلزم تسجيل الدخول"],
  danger: ["Ошибка", "Error", "Fehler", "خطأ"],
  accent: ["Ждёт ответа", "Waits for you", "Wartet auf Sie", "بانتظارك"],
  context: ["Заполнено", "Filled", "Gefüllt", "ممتلئ"],
})

const schemes = ["system", "light", "dark"] as const
const colours = ["orange", "yellow", "cyan", "green", "red", "pink", "blue", "purple", "gray", "outline"]

export const order = 40
export const title = () => say("title")

export default function Choices() {
  const [scheme, setScheme] = createSignal<(typeof schemes)[number]>("system")
  return (
    <>
      <div data-slot="row">
        <Switch hideLabel>{say("notify")}</Switch>
        <Switch hideLabel defaultChecked>
          {say("notify")}
        </Switch>
        <Switch hideLabel disabled>
          {say("notify")}
        </Switch>
        <Switch hideLabel defaultChecked disabled>
          {say("notify")}
        </Switch>
        <Checkbox hideLabel>{say("all")}</Checkbox>
        <Checkbox hideLabel defaultChecked>
          {say("all")}
        </Checkbox>
        <Checkbox hideLabel indeterminate>
          {say("all")}
        </Checkbox>
        <Checkbox hideLabel validationState="invalid">
          {say("all")}
        </Checkbox>
        <Checkbox hideLabel defaultChecked disabled>
          {say("all")}
        </Checkbox>
        <SegmentedControlV2 defaultValue="unified" aria-label={say("layout")}>
          <SegmentedControlItemV2 value="unified" aria-label={say("unified")}>
            <Icon name="unified" />
          </SegmentedControlItemV2>
          <SegmentedControlItemV2 value="split" aria-label={say("split")}>
            <Icon name="split" />
          </SegmentedControlItemV2>
        </SegmentedControlV2>
        <RadioGroup
          options={schemes}
          label={say}
          current={scheme()}
          onSelect={(next) => next && setScheme(next)}
          aria-label={say("layout")}
        />
      </div>
      <Switch description={say("notifyHint")} defaultChecked>
        {say("notify")}
      </Switch>
      <div data-slot="row">
        <For each={["neutral", "success", "warning", "danger", "accent"] as const}>
          {(variant) => <Tag variant={variant}>{say(variant)}</Tag>}
        </For>
        <For each={colours}>{(variant) => <ProjectAvatar fallback={say("title")} variant={variant} />}</For>
        <ProjectAvatar fallback={say("title")} variant="orange" unread />
        <ProjectAvatar fallbackIcon={<Icon name="folder" />} unread />
      </div>
      <div data-slot="row">
        <LoaderV2 />
        <Spinner />
        <SessionProgressIndicatorV2 />
        <For each={[0, 38, 74, 100]}>
          {(percentage) => (
            <>
              <ProgressCircleV2 percentage={percentage} role="img" aria-label={`${say("context")}: ${percentage} %`} />
              <ProgressCircle
                percentage={percentage}
                strokeWidth={2}
                role="img"
                aria-label={`${say("context")}: ${percentage} %`}
              />
            </>
          )}
        </For>
      </div>
    </>
  )
}
