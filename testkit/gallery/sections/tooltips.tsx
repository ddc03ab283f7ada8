import { ButtonV2, IconButtonV2 } from "../../../app/ui/controls/button.tsx"
import { Icon } from "../../../app/ui/icons/icon.tsx"
import { Tooltip, TooltipV2 } from "../../../app/ui/overlays/tooltip.tsx"
import { KeybindV2 } from "../../../app/ui/status/keybind.tsx"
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
      <TooltipV2
        value={
          <>
            {say("changes")} <KeybindV2 keys={["Ctrl", "R"]} variant="ghost" />
          </>
        }
      >
        <IconButtonV2 variant="ghost-muted" icon={<Icon name="review" />} aria-label={say("changes")} />
      </TooltipV2>
      <Tooltip value={say("why")} placement="bottom">
        <ButtonV2 variant="outline">{say("changes")}</ButtonV2>
      </Tooltip>
    </div>
  )
}
