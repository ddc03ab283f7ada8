import { For } from "solid-js"
import { FirstIcon } from "../../../app/ui/icons/icon.tsx"
import { Accordion, StickyAccordionHeader } from "../../../app/ui/layout/accordion.tsx"
import { Card, CardDescription } from "../../../app/ui/layout/card.tsx"
import { Collapsible } from "../../../app/ui/layout/collapsible.tsx"
import { DividerV2 } from "../../../app/ui/layout/divider.tsx"
import { Tabs, TabsV2 } from "../../../app/ui/layout/tabs.tsx"
import { samples } from "../language.ts"

const say = samples({
  title: ["Вкладки и блоки", "Tabs and containers", "Tabs und Behälter", "التبويبات والحاويات"],
  changes: ["Изменения", "Changes", "Änderungen", "التغييرات"],
  preview: ["Просмотр", "Preview", "Vorschau", "المعاينة"],
  terminal: ["Терминал", "Terminal", "Terminal", "الطرفية"],
  app: ["Приложение", "Application", "Anwendung", "التطبيق"],
  general: ["Общие", "General", "Allgemein", "عام"],
  server: ["Сервер", "Server", "Server", "الخادم"],
  models: ["Модели", "Models", "Modelle", "النماذج"],
  text: [
    "Постеры загружаются по ширине экрана.",
    "Posters load at the width of the screen.",
    "Poster laden in der Breite des Bildschirms.",
    "تُحمَّل الملصقات بعرض الشاشة.",
  ],
  normal: ["Черновик сохранён", "The draft is saved", "Der Entwurf ist gespeichert", "حُفظت المسودة"],
  error: ["Модель не ответила", "The model didn't answer", "Das Modell antwortet nicht", "لم يجب النموذج"],
  warning: ["Заканчиваются кредиты", "Credits are running out", "Das Guthaben geht zu Ende", "الرصيد ينفد"],
  success: ["Проверки пройдены", "The checks passed", "Die Prüfungen sind bestanden", "نجحت الفحوص"],
  info: ["Есть новая версия", "There is a new version", "Es gibt eine neue Version", "هناك إصدار جديد"],
  long: [
    "Прошедшие показы в афише, которые давно пора убрать из неё совсем",
    "Past shows in the programme that should have left it a long time ago",
    "Vergangene Vorstellungen im Programm, die längst entfernt sein sollten",
    "العروض الماضية في البرنامج التي كان ينبغي حذفها منه منذ وقت طويل جدًا",
  ],
})

const panels = ["changes", "preview", "terminal", "long"] as const
const cards = { normal: "bubble-5", error: "warning", warning: "warning", success: "check", info: "download" } as const

export const order = 48
export const title = () => say("title")

export default function Containers() {
  return (
    <>
      <For each={["normal", "pill"]}>
        {(variant) => (
          <TabsV2 variant={variant}>
            <TabsV2.List>
              <For each={panels}>
                {(panel) => (
                  <TabsV2.Trigger value={panel} subtext={panel === "changes" ? "3" : undefined}>
                    {say(panel)}
                  </TabsV2.Trigger>
                )}
              </For>
            </TabsV2.List>
          </TabsV2>
        )}
      </For>
      <TabsV2 variant="settings" orientation="vertical" class="settings-v2" data-slot="gallery-settings">
        <TabsV2.List>
          <TabsV2.SectionTitle>{say("app")}</TabsV2.SectionTitle>
          <TabsV2.Trigger value="general">
            <FirstIcon name="sliders" />
            {say("general")}
          </TabsV2.Trigger>
          <TabsV2.SectionTitle>{say("server")}</TabsV2.SectionTitle>
          <TabsV2.Trigger value="models">
            <FirstIcon name="models" />
            {say("models")}
          </TabsV2.Trigger>
        </TabsV2.List>
        <TabsV2.Content value="general">{say("text")}</TabsV2.Content>
        <TabsV2.Content value="models">{say("models")}</TabsV2.Content>
      </TabsV2>
      <Tabs variant="alt">
        <Tabs.List>
          <For each={panels.slice(0, 3)}>{(panel) => <Tabs.Trigger value={panel}>{say(panel)}</Tabs.Trigger>}</For>
        </Tabs.List>
        <For each={panels.slice(0, 3)}>{(panel) => <Tabs.Content value={panel}>{say("text")}</Tabs.Content>}</For>
      </Tabs>
      <Accordion collapsible defaultValue={["changes"]} data-test="accordion">
        <For each={["changes", "preview"] as const}>
          {(item) => (
            <Accordion.Item value={item}>
              <StickyAccordionHeader>
                <Accordion.Trigger>{say(item)}</Accordion.Trigger>
              </StickyAccordionHeader>
              <Accordion.Content>{say("text")}</Accordion.Content>
            </Accordion.Item>
          )}
        </For>
      </Accordion>
      <DividerV2 />
      <Collapsible defaultOpen>
        <Collapsible.Trigger>
          {say("terminal")}
          <Collapsible.Arrow />
        </Collapsible.Trigger>
        <Collapsible.Content>{say("text")}</Collapsible.Content>
      </Collapsible>
      <div data-slot="gallery-fields">
        <For each={Object.keys(cards) as (keyof typeof cards)[]}>
          {(variant) => (
            <Card variant={variant}>
              <div data-slot="row">
                <FirstIcon name={cards[variant]} />
                {say(variant)}
              </div>
              <CardDescription>{say("text")}</CardDescription>
            </Card>
          )}
        </For>
      </div>
    </>
  )
}
