import { createSignal, For, Show } from "solid-js"
import { ButtonV2 } from "../../../app/ui/controls/button.tsx"
import { Checkbox } from "../../../app/ui/controls/checkbox.tsx"
import { FieldV2 } from "../../../app/ui/controls/field.tsx"
import { RadioGroupV2, RadioItemV2 } from "../../../app/ui/controls/radio-group.tsx"
import { SegmentedControlItemV2, SegmentedControlV2 } from "../../../app/ui/controls/segmented-control.tsx"
import { SelectV2 } from "../../../app/ui/controls/select.tsx"
import { Switch } from "../../../app/ui/controls/switch.tsx"
import { TextareaV2, TextInputV2 } from "../../../app/ui/controls/text-field.tsx"
import { SettingsListV2, SettingsRowV2 } from "../../../app/ui/layout/settings-list.tsx"
import { MenuV2 } from "../../../app/ui/overlays/menu.tsx"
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
        <FieldV2>
          <FieldV2.Label>{say("name")}</FieldV2.Label>
          <FieldV2.Control>
            <TextInputV2 name="name" />
          </FieldV2.Control>
          <FieldV2.Suffix>{say("nameHint")}</FieldV2.Suffix>
        </FieldV2>
        <FieldV2>
          <FieldV2.Label tooltip={say("scriptWhy")}>{say("script")}</FieldV2.Label>
          <FieldV2.Control>
            <TextareaV2 name="script" rows={2} spellcheck={false} />
          </FieldV2.Control>
        </FieldV2>
      </div>
      <SettingsListV2>
        <SettingsRowV2 title={say("shell")} description={say("shellHint")}>
          <SelectV2
            appearance="inline"
            aria-label={say("shell")}
            options={shells}
            label={(name) => (name === "auto" ? say("auto") : name)}
            current={shell()}
            onSelect={(next) => next && setShell(next)}
          />
        </SettingsRowV2>
        <SettingsRowV2 title={say("sound")} description={<span data-test="playing">{playingText()}</span>}>
          <SelectV2
            appearance="inline"
            aria-label={say("sound")}
            options={sounds}
            label={say}
            current={sound()}
            onSelect={(next) => next && setSound(next)}
            onHighlight={play}
          />
        </SettingsRowV2>
        <SettingsRowV2 title={say("edits")} description={say("editsHint")}>
          <Switch hideLabel defaultChecked>
            {say("edits")}
          </Switch>
        </SettingsRowV2>
        <SettingsRowV2 title={say("diff")}>
          <SegmentedControlV2 aria-label={say("diff")} value={diff()} onChange={setDiff}>
            <SegmentedControlItemV2 value="one">{say("one")}</SegmentedControlItemV2>
            <SegmentedControlItemV2 value="two">{say("two")}</SegmentedControlItemV2>
          </SegmentedControlV2>
        </SettingsRowV2>
      </SettingsListV2>
      <RadioGroupV2 label={say("late")} defaultValue="keep">
        <RadioItemV2 value="keep" label={say("keep")} description={say("keepHint")} />
        <RadioItemV2 value="hide" label={say("hide")} />
      </RadioGroupV2>
      <Checkbox>{say("agree")}</Checkbox>
      <div data-slot="row">
        <MenuV2.Context>
          <MenuV2.Context.Trigger as={ButtonV2} variant="outline" data-test="context">
            {say("context")}
          </MenuV2.Context.Trigger>
          <MenuV2.Portal>
            <MenuV2.Context.Content>
              <MenuV2.Item shortcut="⏎" onSelect={() => setDone("open")}>
                {say("open")}
              </MenuV2.Item>
              <MenuV2.Sub gutter={4}>
                <MenuV2.SubTrigger>{say("copy")}</MenuV2.SubTrigger>
                <MenuV2.Portal>
                  <MenuV2.SubContent>
                    <For each={["path", "fileName"] as const}>
                      {(what) => <MenuV2.Item onSelect={() => setDone(what)}>{say(what)}</MenuV2.Item>}
                    </For>
                  </MenuV2.SubContent>
                </MenuV2.Portal>
              </MenuV2.Sub>
            </MenuV2.Context.Content>
          </MenuV2.Portal>
        </MenuV2.Context>
        <Popover
          trigger={say("more")}
          triggerAs={ButtonV2}
          triggerProps={{ variant: "ghost", "data-test": "popover" }}
          title={say("more")}
          placement="bottom-start"
        >
          <FieldV2>
            <FieldV2.Label>{say("port")}</FieldV2.Label>
            <TextInputV2 numeric name="port" value="8080" />
          </FieldV2>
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
