import { createSignal, For, Show } from "solid-js"
import { Button } from "../../../app/ui/controls/button.tsx"
import { Checkbox } from "../../../app/ui/controls/checkbox.tsx"
import { Field } from "../../../app/ui/controls/field.tsx"
import { RadioGroup, RadioItem } from "../../../app/ui/controls/radio-group.tsx"
import { SegmentedControlItem, SegmentedControl } from "../../../app/ui/controls/segmented-control.tsx"
import { Select } from "../../../app/ui/controls/select.tsx"
import { Switch } from "../../../app/ui/controls/switch.tsx"
import { Textarea, TextInput } from "../../../app/ui/controls/text-field.tsx"
import { SettingsList, SettingsRow } from "../../../app/ui/layout/settings-list.tsx"
import { Menu } from "../../../app/ui/overlays/menu.tsx"
import { Popover } from "../../../app/ui/overlays/popover.tsx"
import { samples } from "../language.ts"

const say = samples({
  title: ["Анкета", "A form", "Formular", "نموذج"],
  name: ["Название проекта", "Project name", "Projektname", "اسم المشروع"],
  nameHint: [
    "Так он называется в боковой панели.",
    "What the sidebar calls it.",
    "So heißt es in der Seitenleiste.",
    "هكذا يظهر في الشريط الجانبي.",
  ],
  script: ["Команда запуска", "Start script", "Startbefehl", "أمر البدء"],
  scriptWhy: [
    "Выполняется в каждой новой рабочей копии",
    "Runs in each new working copy",
    "Läuft in jeder neuen Arbeitskopie",
    "يُنفَّذ في كل نسخة عمل جديدة",
  ],
  shell: ["Оболочка", "Shell", "Shell", "الصدفة"],
  auto: ["Выбирать автоматически", "Choose automatically", "Automatisch wählen", "اختيار تلقائي"],
  shellHint: [
    "В ней агент запускает команды.",
    "The agent runs its commands in it.",
    "Darin führt der Agent Befehle aus.",
    "يشغّل الوكيل أوامره فيها.",
  ],
  sound: ["Звук", "Sound", "Ton", "الصوت"],
  soundHint: [
    "Слышен, пока выбираешь.",
    "You hear it while you choose.",
    "Sie hören ihn beim Auswählen.",
    "تسمعه أثناء الاختيار.",
  ],
  playing: ["Звучит:", "Playing:", "Spielt:", "يُشغَّل:"],
  drop: ["Капля", "Drop", "Tropfen", "قطرة"],
  bell: ["Колокольчик", "Bell", "Glocke", "جرس"],
  chord: ["Аккорд", "Chord", "Akkord", "وتر"],
  edits: ["Раскрывать правки", "Unfold changes", "Änderungen aufklappen", "إظهار التعديلات"],
  editsHint: [
    "Правки появляются сразу с изменёнными строками.",
    "Changes appear with their lines at once.",
    "Änderungen erscheinen gleich mit ihren Zeilen.",
    "تظهر التعديلات مع أسطرها مباشرة.",
  ],
  diff: ["Раскладка", "Layout", "Anordnung", "التخطيط"],
  one: ["Одна колонка", "One column", "Eine Spalte", "عمود واحد"],
  two: ["Две", "Two", "Zwei", "عمودان"],
  late: [
    "Что делать с поздними показами?",
    "What about late shows?",
    "Was tun mit späten Vorstellungen?",
    "ماذا عن العروض المتأخرة؟",
  ],
  keep: ["Держать до конца дня", "Keep until the end of the day", "Bis Tagesende behalten", "إبقاؤها حتى نهاية اليوم"],
  keepHint: [
    "Как сейчас, ничего не пропадёт",
    "As now, nothing gets lost",
    "Wie jetzt, nichts geht verloren",
    "كما الآن، لا يضيع شيء",
  ],
  hide: ["Сразу убирать", "Hide at once", "Sofort ausblenden", "إخفاؤها فورًا"],
  agree: ["Отправлять отчёты об ошибках", "Send error reports", "Fehlerberichte senden", "إرسال تقارير الأخطاء"],
  context: [
    "Правый щелчок: действия с файлом",
    "Right click: what to do with the file",
    "Rechtsklick: Aktionen mit der Datei",
    "نقرة يمنى: إجراءات الملف",
  ],
  open: ["Открыть", "Open", "Öffnen", "فتح"],
  copy: ["Скопировать", "Copy", "Kopieren", "نسخ"],
  path: ["Полный путь", "Full path", "Voller Pfad", "المسار الكامل"],
  fileName: ["Имя файла", "File name", "Dateiname", "اسم الملف"],
  did: ["Сделано:", "Done:", "Erledigt:", "تم:"],
  more: ["Подробнее", "Details", "Einzelheiten", "التفاصيل"],
  port: ["Порт", "Port", "Port", "المنفذ"],
})

const shells = ["auto", "bash", "fish", "zsh"]
const sounds = ["drop", "bell", "chord"] as const

export const order = 30
export const title = () => say("title")

export default function Form() {
  const [shell, setShell] = createSignal("auto")
  const [sound, setSound] = createSignal<(typeof sounds)[number]>("drop")
  const [playing, setPlaying] = createSignal<(typeof sounds)[number]>()
  const [done, setDone] = createSignal<"open" | "path" | "fileName">()
  const [diff, setDiff] = createSignal<string | null>("one")
  const playingText = () => {
    const which = playing()
    return which ? `${say("playing")} ${say(which)}` : say("soundHint")
  }
  const play = (which: (typeof sounds)[number]) => {
    setPlaying(which)
    return () => setPlaying()
  }
  return (
    <form data-test="form" onSubmit={(event) => event.preventDefault()}>
      <div data-slot="gallery-fields">
        <Field>
          <Field.Label>{say("name")}</Field.Label>
          <Field.Control>
            <TextInput name="name" />
          </Field.Control>
          <Field.Suffix>{say("nameHint")}</Field.Suffix>
        </Field>
        <Field>
          <Field.Label tooltip={say("scriptWhy")}>{say("script")}</Field.Label>
          <Field.Control>
            <Textarea name="script" rows={2} spellcheck={false} />
          </Field.Control>
        </Field>
      </div>
      <SettingsList>
        <SettingsRow title={say("shell")} description={say("shellHint")}>
          <Select
            appearance="inline"
            aria-label={say("shell")}
            options={shells}
            label={(name) => (name === "auto" ? say("auto") : name)}
            current={shell()}
            onSelect={(next) => next && setShell(next)}
          />
        </SettingsRow>
        <SettingsRow title={say("sound")} description={<span data-test="playing">{playingText()}</span>}>
          <Select
            appearance="inline"
            aria-label={say("sound")}
            options={sounds}
            label={say}
            current={sound()}
            onSelect={(next) => next && setSound(next)}
            onHighlight={play}
          />
        </SettingsRow>
        <SettingsRow title={say("edits")} description={say("editsHint")}>
          <Switch hideLabel defaultChecked>
            {say("edits")}
          </Switch>
        </SettingsRow>
        <SettingsRow title={say("diff")}>
          <SegmentedControl aria-label={say("diff")} value={diff()} onChange={setDiff}>
            <SegmentedControlItem value="one">{say("one")}</SegmentedControlItem>
            <SegmentedControlItem value="two">{say("two")}</SegmentedControlItem>
          </SegmentedControl>
        </SettingsRow>
      </SettingsList>
      <RadioGroup label={say("late")} defaultValue="keep">
        <RadioItem value="keep" label={say("keep")} description={say("keepHint")} />
        <RadioItem value="hide" label={say("hide")} />
      </RadioGroup>
      <Checkbox>{say("agree")}</Checkbox>
      <div data-slot="row">
        <Menu.Context>
          <Menu.Context.Trigger as={Button} variant="outline" data-test="context">
            {say("context")}
          </Menu.Context.Trigger>
          <Menu.Portal>
            <Menu.Context.Content>
              <Menu.Item shortcut="⏎" onSelect={() => setDone("open")}>
                {say("open")}
              </Menu.Item>
              <Menu.Sub gutter={4}>
                <Menu.SubTrigger>{say("copy")}</Menu.SubTrigger>
                <Menu.Portal>
                  <Menu.SubContent>
                    <For each={["path", "fileName"] as const}>
                      {(what) => <Menu.Item onSelect={() => setDone(what)}>{say(what)}</Menu.Item>}
                    </For>
                  </Menu.SubContent>
                </Menu.Portal>
              </Menu.Sub>
            </Menu.Context.Content>
          </Menu.Portal>
        </Menu.Context>
        <Popover
          trigger={say("more")}
          triggerAs={Button}
          triggerProps={{ variant: "ghost", "data-test": "popover" }}
          title={say("more")}
          placement="bottom-start"
        >
          <Field>
            <Field.Label>{say("port")}</Field.Label>
            <TextInput numeric name="port" value="8080" />
          </Field>
        </Popover>
        <Show when={done()}>
          {(what) => (
            <output data-test="done">
              {say("did")} {say(what())}
            </output>
          )}
        </Show>
      </div>
    </form>
  )
}
