import { Button, IconButton } from "../../../app/ui/controls/button.tsx"
import { Icon } from "../../../app/ui/icons/icon.tsx"
import { FirstTooltip, Tooltip } from "../../../app/ui/overlays/tooltip.tsx"
import { Keybind } from "../../../app/ui/status/keybind.tsx"
import { samples } from "../language.ts"

const say = samples({
  title: ["Подсказки", "Tooltips", "Tooltips", "التلميحات"],
  changes: ["Показать изменения", "Show the changes", "Änderungen anzeigen", "عرض التغييرات"],
  why: [
    "Изменения, которых ещё нет в истории проекта: их видно всем, кто откроет папку",
    "Changes that the project's history doesn't hold yet: everybody who opens the folder sees them",
    "Änderungen, die noch nicht im Verlauf des Projekts stehen: jeder, der den Ordner öffnet, sieht sie",
    "تغييرات ليست في سجل المشروع بعد: يراها كل من يفتح المجلد",
  ],
})

export const order = 50
export const title = () => say("title")

export default function Tooltips() {
  return (
    <div data-slot="row" data-test="tooltips">
      <Tooltip
        value={
          <>
            {say("changes")} <Keybind keys={["Ctrl", "R"]} variant="ghost" />
          </>
        }
      >
        <IconButton variant="ghost-muted" icon={<Icon name="review" />} aria-label={say("changes")} />
      </Tooltip>
      <FirstTooltip value={say("why")} placement="bottom">
        <Button variant="outline">{say("changes")}</Button>
      </FirstTooltip>
    </div>
  )
}
